import { z } from "zod";
import { DictationSpeechReply } from "./contract";
import { DictationNativeStage, NativeDictationFailureSchema } from "./failure";

// Between the main process and the process that has a speech model loaded: one request at a time, one reply each.

export const EngineRequestSchema = z.discriminatedUnion("action", [
  /** Loads the model and opens a recording. */
  z.object({ action: z.literal("load"), path: z.string(), backend: z.literal("cpu").optional() }),
  /** Opens another recording. */
  z.object({ action: z.literal("stream") }),
  z.object({
    action: z.literal("feed"),
    /** The main process has looked at every sample. */
    pcm: z.custom<readonly number[]>((pcm) => Array.isArray(pcm)),
  }),
  z.object({ action: z.literal("finish") }),
  /** Forgets the recording, and keeps the model. */
  z.object({ action: z.literal("discard") }),
]);
export type EngineRequest = z.input<typeof EngineRequestSchema>;

export const EngineSuccessSchema = DictationSpeechReply.options[0];

export const EngineFailureSchema = z.strictObject({
  ok: z.literal(false),
  error: z.literal("error"),
  stage: DictationNativeStage.optional(),
  failure: NativeDictationFailureSchema.optional(),
});
