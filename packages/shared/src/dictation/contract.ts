import { z } from "zod";
import { DownloadFailureSchema } from "../values/download-failure";
import { DictationFailureSchema } from "./failure";

// Dictation between the page, which records, and the main process, which turns sound into text. Sound is
// mono at 16000 samples a second, each from -1 to 1. All objects here are strict.

const SAMPLES_PER_SECOND = 16000;

/** The longest recording. */
export const DICTATION_RECORDING_LIMIT_MS = 300000;
export const DICTATION_RECORDING_SAMPLE_LIMIT = (DICTATION_RECORDING_LIMIT_MS / 1000) * SAMPLES_PER_SECOND;

/** Samples in one frame of the voice-activity model. */
export const VAD_FRAME_SAMPLES = 512;

/** The speech model on this computer. */
export const DictationStatus = z
  .strictObject({
    phase: z.enum(["none", "downloading", "verifying", "ready", "failed"]),
    /** Bytes of the whole model, and bytes of it on the disk. */
    size: z.int().positive(),
    downloaded: z.int().nonnegative(),
    /** What became of the last download. */
    error: DownloadFailureSchema.optional(),
  })
  .refine(({ size, downloaded }) => downloaded <= size);
export type DictationStatus = z.infer<typeof DictationStatus>;

export const DictationRequest = z.strictObject({
  action: z.enum(["status", "download", "cancel", "remove"]),
});
export type DictationRequest = z.infer<typeof DictationRequest>;

/** Names one recording. */
const sessionId = z.uuid();
/** Counts the feeds of a recording from 0. */
const sequence = z.int().nonnegative();

/** One plain loop: sound comes in by the thousand samples, many times a second. */
function isSound(pcm: readonly unknown[]): boolean {
  for (const sample of pcm) {
    if (typeof sample !== "number" || !(Math.abs(sample) <= 1)) return false;
  }
  return true;
}

const samples = (fewest: number, most: number) =>
  z.custom<readonly number[]>(
    (pcm) => Array.isArray(pcm) && pcm.length >= fewest && pcm.length <= most && isSound(pcm),
  );

export const DictationSpeechRequest = z.discriminatedUnion("action", [
  z.strictObject({ action: z.literal("begin"), sessionId }),
  z.strictObject({ action: z.literal("feed"), sessionId, sequence, pcm: samples(1, SAMPLES_PER_SECOND) }),
  z.strictObject({ action: z.literal("finish"), sessionId }),
  z.strictObject({ action: z.literal("cancel"), sessionId }),
]);
export type DictationSpeechRequest = z.infer<typeof DictationSpeechRequest>;

export const DictationVadRequest = z.discriminatedUnion("action", [
  z.strictObject({ action: z.literal("vad-begin"), sessionId }),
  z.strictObject({
    action: z.literal("vad-frame"),
    sessionId,
    sequence,
    pcm: samples(VAD_FRAME_SAMPLES, VAD_FRAME_SAMPLES),
  }),
  z.strictObject({ action: z.literal("vad-end"), sessionId }),
]);
export type DictationVadRequest = z.infer<typeof DictationVadRequest>;

export const DictationSpeechReply = z.discriminatedUnion("ok", [
  z.strictObject({
    ok: z.literal(true),
    text: z.string().max(100000),
    /** How likely the frame holds speech. */
    probability: z.number().min(0).max(1).optional(),
  }),
  z.strictObject({
    ok: z.literal(false),
    error: z.enum(["blocked", "unavailable", "busy", "error"]),
    failure: DictationFailureSchema.optional(),
  }),
]);
export type DictationSpeechReply = z.infer<typeof DictationSpeechReply>;
