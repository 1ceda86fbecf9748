import { z } from "zod";

/**
 * Control, format, surrogate, private and unassigned characters, line and paragraph separators, the
 * Hangul fillers, and every blank but the plain space: what a command could hide from the person.
 */
const INVISIBLE_CHARACTERS = /[\p{C}\p{Zl}\p{Zp}\u115f\u1160\u3164\uffa0]|(?! )\p{Zs}/u;

/** Whether a command is one line in which the person sees every character. */
export const isSafeCommandText = (text: string): boolean => !INVISIBLE_CHARACTERS.test(text);

export const CodeTerminalRequestSchema = z.strictObject({
  command: z.string().min(1).max(32768).refine(isSafeCommandText),
});

/** Plain for the page; the main process checks its own reply with `.strict()`. */
export const CodeTerminalResultSchema = z.object({
  status: z.enum(["prefilled", "paste", "unsupported", "failed"]),
});
export type CodeTerminalResult = z.infer<typeof CodeTerminalResultSchema>;
