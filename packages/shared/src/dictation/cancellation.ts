import * as z from "zod/mini";

/** The main process ended a recording by itself. */
export const DictationSpeechCancellation = z.strictObject({
  action: z.literal("cancel"),
  sessionId: z.uuid(),
});
export type DictationSpeechCancellation = z.infer<typeof DictationSpeechCancellation>;
