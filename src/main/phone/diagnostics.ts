import { z } from "zod";

/** Where the newest turns of phone calls are noted, in the user-data folder, and the file before it. */
export const PHONE_DIAGNOSTICS_FILES = [
  "phone-call-diagnostics.jsonl",
  "phone-call-diagnostics.1.jsonl",
] as const;

const MillisecondsSchema = z.number().min(0).nullable();
const ShareSchema = z.number().min(0).nullable();

/** One turn of a phone call: how long it took and how the connection did, never what was said. Plain. */
export const PhoneCallDiagnosticsLineSchema = z.object({
  stages_ms: z.object({
    started: MillisecondsSchema,
    ended: MillisecondsSchema,
    first_mic_pcm: MillisecondsSchema,
    first_reply_queued: MillisecondsSchema,
    first_reply_sent: MillisecondsSchema,
  }),
  stats: z.object({
    rtt_ms: MillisecondsSchema,
    jitter_ms: MillisecondsSchema,
    ingress_loss_fraction: ShareSchema,
    egress_loss_fraction: ShareSchema,
    mic_packets_lost: z.int().min(0),
    turn_path: z.enum(["udp", "tcp", "tls"]).nullable(),
  }),
  markers: z.object({ false_stop: z.boolean(), clipped_start: z.boolean() }),
  complete: z.boolean(),
  /** For a turn that the desktop knew. */
  desktop_ms: z
    .object({
      end_of_speech: MillisecondsSchema,
      stt_done: MillisecondsSchema,
      first_reply_token: MillisecondsSchema,
      first_audio_out: MillisecondsSchema,
    })
    .optional(),
});
