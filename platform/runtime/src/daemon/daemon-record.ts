import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";

/** How others find the running daemon. Only its own user may read the file, because the token is the key to it. */
const DaemonRecordSchema = z.object({
  pid: z.int().positive(),
  started_at: z.iso.datetime(),
  port: z.int().positive(),
  token: z.string().min(1),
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
  const temporary = `${file}.${record.pid}.tmp`;
  mkdirSync(join(directory, "run"), { recursive: true, mode: 0o700 });
  writeFileSync(temporary, JSON.stringify(record), { mode: 0o600 });
  renameSync(temporary, file);
}

export function removeDaemonRecord(directory: string): void {
  rmSync(recordFile(directory), { force: true });
}
