import { z } from "zod";
import { utf8Length } from "../values/utf8";

/** How large a refused value is, and how large it may be. */
const SizeExcessSchema = z.object({ observed: z.number(), cap: z.number() });
type SizeExcess = z.infer<typeof SizeExcessSchema>;

/** A check that refuses a value over its cap and says by how much. */
export const within =
  <T>(cap: number, sizeOf: (value: T) => number) =>
  (value: T, context: z.RefinementCtx): void => {
    const observed = sizeOf(value);
    if (observed > cap) context.addIssue({ code: "custom", message: "Too large", params: { observed, cap } });
  };

/** A text of at most `bytes` bytes in UTF-8. */
export const boundedText = (bytes: number) => z.string().superRefine(within(bytes, utf8Length));

/** The same for a text that people write: two spellings of one character count, and compare, as one. */
export const normalisedText = (bytes: number) =>
  z.string().normalize("NFC").superRefine(within(bytes, utf8Length));

/** The first excess when a value was refused for nothing but sizes, else null. */
export function sizeExcessOf({ issues }: z.ZodError): SizeExcess | null {
  const excesses = issues.map((issue) =>
    issue.code === "custom" ? (SizeExcessSchema.safeParse(issue.params).data ?? null) : null,
  );
  return excesses.includes(null) ? null : (excesses[0] ?? null);
}
