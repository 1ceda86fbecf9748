import { z } from "zod";
import { BytesSchema } from "../values/bytes";
import { DownloadFailureSchema } from "../values/download-failure";

// Spoken replies: the voices on this computer, and what the page asks of the speech engine. All objects
// here are strict unless marked plain.

export const VoiceIdSchema = z.enum(["Heart", "Puck", "Ingrid", "Lars", "Beatriz", "Alex"]);
export type VoiceId = z.infer<typeof VoiceIdSchema>;

export const VoiceLocaleSchema = z.enum(["en", "nb-NO", "pt-BR"]);
export type VoiceLocale = z.infer<typeof VoiceLocaleSchema>;

/** English where there is no voice for a language. */
export const voiceLocaleOf = (value: unknown): VoiceLocale => VoiceLocaleSchema.catch("en").parse(value);

export const VoiceSpeedSchema = z.enum(["slow", "normal", "fast"]);
export type VoiceSpeed = z.infer<typeof VoiceSpeedSchema>;

/** The first voice of a locale is the one that a phone call downloads. */
export const VOICES_BY_LOCALE = {
  en: ["Heart", "Puck"],
  "nb-NO": ["Ingrid", "Lars"],
  "pt-BR": ["Beatriz", "Alex"],
} as const satisfies Record<VoiceLocale, readonly VoiceId[]>;

const ByteCount = z.int().nonnegative();
/** Names the chat that speaks. */
const chat = z.string().min(1).max(128);
/** Names one utterance. */
const id = z.string().min(1).max(128);

export const VoiceSpeakSchema = z.strictObject({
  id,
  text: z.string().min(1).max(40000),
  locale: VoiceLocaleSchema,
  voice: VoiceIdSchema,
  speed: VoiceSpeedSchema,
});
export type VoiceSpeak = z.infer<typeof VoiceSpeakSchema>;

export const VoiceRequestSchema = z.discriminatedUnion("action", [
  z.strictObject({ action: z.literal("availability") }),
  z.strictObject({ action: z.literal("status") }),
  z.strictObject({ action: z.literal("plan"), voice: VoiceIdSchema }),
  /** `size` is what the person was shown. */
  z.strictObject({ action: z.literal("download"), voice: VoiceIdSchema, size: ByteCount }),
  z.strictObject({ action: z.literal("cancel-download") }),
  z.strictObject({ action: z.literal("remove") }),
  /** `expected` will most likely speak. */
  z.strictObject({
    action: z.literal("attach"),
    chat,
    expected: z.strictObject({ locale: VoiceLocaleSchema, voice: VoiceIdSchema }).optional(),
  }),
  z.strictObject({ action: z.literal("detach"), chat }),
  VoiceSpeakSchema.extend({ action: z.literal("speak"), chat }),
  z.strictObject({ action: z.literal("cancel"), chat, id }),
]);
export type VoiceRequest = z.infer<typeof VoiceRequestSchema>;

/** The voices on this computer and a running download. */
export const VoiceStatusSchema = z.strictObject({
  /** There are voices for this kind of computer. */
  available: z.boolean(),
  phase: z.enum(["idle", "downloading", "verifying", "failed"]),
  installedBytes: ByteCount,
  reclaimableBytes: ByteCount.nullable(),
  installed: z.array(VoiceIdSchema),
  downloaded: ByteCount,
  size: ByteCount,
  /** The voice being downloaded. */
  voice: VoiceIdSchema.optional(),
  error: DownloadFailureSchema.optional(),
});
export type VoiceStatus = z.infer<typeof VoiceStatusSchema>;

/** Nothing has been downloaded yet. */
export const EMPTY_VOICE_STATUS: VoiceStatus = {
  available: true,
  phase: "idle",
  installed: [],
  installedBytes: 0,
  reclaimableBytes: 0,
  downloaded: 0,
  size: 0,
};

export const VoicePlanSchema = z.strictObject({
  /** Bytes still to download. */
  size: ByteCount,
  /** The speech engine itself is among them. */
  first: z.boolean(),
});
export type VoicePlan = z.infer<typeof VoicePlanSchema>;

export const VoiceDownloadReplySchema = z.union([
  z.strictObject({ ok: z.literal(true) }),
  z.strictObject({ ok: z.literal(false), error: z.literal("plan-changed"), plan: VoicePlanSchema }),
  z.strictObject({ ok: z.literal(false), error: z.enum(["unavailable", "busy"]) }),
]);
export type VoiceDownloadReply = z.infer<typeof VoiceDownloadReplySchema>;

/** The answer to every other request without a value of its own. */
export const VoiceReplySchema = z.discriminatedUnion("ok", [
  z.object({ ok: z.literal(true) }),
  z.object({ ok: z.literal(false), error: z.enum(["unavailable", "busy", "cancelled", "engine"]) }),
]);
export type VoiceReply = z.infer<typeof VoiceReplySchema>;

/** A piece of speech: 16-bit little-endian samples, mono, 24000 a second. */
export const VoiceAudioFrameSchema = z.strictObject({
  type: z.literal("audio"),
  id,
  seq: z.int().nonnegative(),
  pcm: BytesSchema,
});
export type VoiceAudioFrame = z.infer<typeof VoiceAudioFrameSchema>;
