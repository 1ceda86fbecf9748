import { mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { replaceFileSync } from "@mivo/node/replace-file";
import { z } from "zod";

/**
 * How others find the running daemon. Coworkers run as the person's own user and can read the file, so nothing in it
 * lets anyone act as the person: that takes the key of whoever started the daemon, which stands in no file.
 */
const DaemonRecordSchema = z.object({
  pid: z.int().positive(),
  started_at: z.iso.datetime(),
  /** Tells its process from a later one that got its id. */
  process_start: z.string().optional(),
  port: z.int().positive(),
  /** Allows to ask whether the daemon is well, and to stop it. */
  watch_key: z.string().min(1),
  /** Together with the owner's key it gives the token. */
  seed: z.string().min(1),
});
export type DaemonRecord = z.infer<typeof DaemonRecordSchema>;

const recordFile = (directory: string) => join(directory, "run", "daemon.json");

/** Null when no daemon has left a record, or none that can be read. */
export function readDaemonRecord(directory: string): DaemonRecord | null {
  try {
    return DaemonRecordSchema.safeParse(JSON.parse(readFileSync(recordFile(directory), "utf8"))).data ?? null;
  } catch {
    return null;
  }
}

export function writeDaemonRecord(directory: string, record: DaemonRecord): void {
  const file = recordFile(directory);
  mkdirSync(join(directory, "run"), { recursive: true, mode: 0o700 });
  replaceFileSync(file, JSON.stringify(record), { mode: 0o600 });
}

export function removeDaemonRecord(directory: string): void {
  rmSync(recordFile(directory), { force: true });
}
