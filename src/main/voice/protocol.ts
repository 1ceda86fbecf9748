import { z } from "zod";
import { PhoneCallDiagnosticsLineSchema } from "./phone-diagnostics";

// What the voice engine writes: lines of JSON, and behind a line that announces sound one frame of it.

/** The engine speaks two protocols, told apart by the version in every message. */
export const VOICE_PROTOCOL = { speech: 1, webrtc: 2 } as const;

/** A line must be shorter, in bytes. */
export const VOICE_CONTROL_LIMIT = 262_144;

export const VoiceFrameHeaderSchema = z.object({
  version: z.literal(VOICE_PROTOCOL.speech),
  type: z.enum(["ready", "audio", "done", "cancelled", "error"]),
  /** Of the load or of the utterance. */
  id: z.string().max(128).optional(),
  /** The language whose voice is now loaded. */
  locale: z.string().optional(),
  /** Counts the frames of an utterance from 0. */
  seq: z.int().min(0).optional(),
  sample_rate: z.literal(24_000).optional(),
});
export type VoiceFrameHeader = z.infer<typeof VoiceFrameHeaderSchema>;

const webrtc = { version: z.literal(VOICE_PROTOCOL.webrtc), id: z.string() };

/** What it tells of a phone call's connection. */
export const WebrtcMessageSchema = z.discriminatedUnion("type", [
  z.object({ ...webrtc, type: z.literal("webrtc_answer"), sdp: z.string() }),
  z.object({ ...webrtc, type: z.literal("webrtc_connected") }),
  /** Followed by a frame of what the caller says. */
  z.object({
    ...webrtc,
    type: z.literal("webrtc_mic_pcm"),
    seq: z.int().min(0),
    sample_rate: z.literal(16_000),
  }),
  PhoneCallDiagnosticsLineSchema.extend({
    ...webrtc,
    type: z.literal("webrtc_diagnostics"),
    turn_id: z.string().optional(),
  }),
  z.object({ ...webrtc, type: z.literal("webrtc_closed") }),
  z.object({ ...webrtc, type: z.literal("webrtc_rejected"), id: z.string().optional() }),
]);
export type WebrtcMessage = z.infer<typeof WebrtcMessageSchema>;
