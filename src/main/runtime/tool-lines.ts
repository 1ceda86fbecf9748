import { z } from "zod";
import { type MainReportContext, reportMainError } from "../process/errors";

/** What the Runtime's tool says of its failure, where the person can do something about it. */
const ToolFailureSchema = z.discriminatedUnion("code", [
  z.object({ code: z.literal("credential_store_denied") }),
  z.object({ code: z.literal("out_of_resources"), resource: z.enum(["disk", "memory"]) }),
  z.object({ code: z.literal("folder_not_writable") }),
  z.object({ code: z.literal("store_newer") }),
]);
export type ToolFailure = z.infer<typeof ToolFailureSchema>;

/** The tool's lines of JSON; everything else on its error stream is free text. */
export function parseToolLines(
  lines: readonly string[],
  site: MainReportContext["site"],
): readonly unknown[] {
  return lines.flatMap((line) => {
    if (!line.startsWith("{")) return [];
    try {
      return [JSON.parse(line)];
    } catch (error) {
      reportMainError(error, { site });
      return [];
    }
  });
}

export const readToolFailures = (stderr: string, site: MainReportContext["site"]): readonly ToolFailure[] =>
  parseToolLines(stderr.split("\n"), site).flatMap((line) => ToolFailureSchema.safeParse(line).data ?? []);
