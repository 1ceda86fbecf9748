import { VoiceLocaleSchema, VoiceSpeedSchema } from "@mivo/shared/voice/contract";
import { z } from "zod";

const about = { version: z.literal(1), id: z.string() };

/** What Mivo writes, a line each. */
export const SpeechMessageSchema = z.discriminatedUnion("type", [
  z.object({
    ...about,
    type: z.literal("load"),
    locale: VoiceLocaleSchema,
    model_path: z.string(),
    voice_path: z.string(),
  }),
  z.object({
    ...about,
    type: z.literal("speak"),
    locale: VoiceLocaleSchema,
    text: z.string(),
    speed: VoiceSpeedSchema,
  }),
  z.object({ ...about, type: z.literal("cancel") }),
]);
export type SpeechMessage = z.infer<typeof SpeechMessageSchema>;
export type LoadMessage = Extract<SpeechMessage, { type: "load" }>;
export type SpeakMessage = Extract<SpeechMessage, { type: "speak" }>;

/** Work for the thread that speaks; a text counts only as long as its turn is the wanted one. */
export type SpeechWork = LoadMessage | (SpeakMessage & { readonly turn: number });

/** What that thread tells. */
export type SpeechNews =
  | { readonly type: "ready" | "done" | "error"; readonly id: string; readonly locale?: string }
  | { readonly type: "audio"; readonly id: string; readonly pcm: Uint8Array };
