import { constants } from "node:fs";
import { lstat, open, rename } from "node:fs/promises";
import { join } from "node:path";
import { createSerialQueue } from "@mivo/shared/values/serial-queue";
import { z } from "zod";
import { isMissingFileError, reportMainError } from "../process/errors";

/** Where the newest turns of phone calls are noted, in the user-data folder, and the file before it. */
export const PHONE_DIAGNOSTICS_FILES = [
  "phone-call-diagnostics.jsonl",
  "phone-call-diagnostics.1.jsonl",
] as const;

const MillisecondsSchema = z.number().min(0).nullable();
const ShareSchema = z.number().min(0).nullable();

/** One turn of a phone call: how long it took and how the connection did, never what was said. */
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

/** Windows has no links to follow here. */
const { O_APPEND, O_CREAT, O_WRONLY, O_NOFOLLOW = 0 } = constants;

const FILE_LIMIT_BYTES = 1_048_576;

/** Notes down how the turns of phone calls went, one after the other. */
export function createPhoneCallDiagnostics(folder: string, limit = FILE_LIMIT_BYTES) {
  const [current, older] = PHONE_DIAGNOSTICS_FILES.map((name) => join(folder, name)) as [string, string];
  const enqueue = createSerialQueue();

  async function append(line: string): Promise<void> {
    const present = await lstat(current).catch((error) => {
      if (isMissingFileError(error)) return null;
      throw error;
    });
    if (present && !present.isFile()) throw new Error("The phone-call diagnostics are no plain file");
    if (present && present.size + Buffer.byteLength(line) > limit) await rename(current, older);
    const file = await open(current, O_APPEND | O_CREAT | O_WRONLY | O_NOFOLLOW, 0o600);
    await file.writeFile(line).finally(() => file.close());
  }

  return {
    record(message: z.input<typeof PhoneCallDiagnosticsLineSchema>): void {
      enqueue(async () => append(`${JSON.stringify(PhoneCallDiagnosticsLineSchema.parse(message))}\n`)).catch(
        (cause: unknown) => {
          const error = new Error("Phone call diagnostics could not be written", { cause });
          reportMainError(error, { site: "main.voice.phone-diagnostics" });
        },
      );
    },
    flush: () => enqueue(async () => {}),
  };
}
