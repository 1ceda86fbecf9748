/*
 * Reads the Runtime's record of its daemon and checks it against a schema before a caller sees it.
 * Every failure to read or parse it ends as null.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { isMissingFileError, reportMainError } from "../process/errors";

/** What the Runtime writes down about its running daemon. */
export const DaemonRecordSchema = z.object({
  pid: z.int().positive(),
  started_at: z.iso.datetime({ offset: true }),
  port: z.int().optional(),
});
export type DaemonRecord = z.infer<typeof DaemonRecordSchema>;

export async function readDaemonRecord(runtimeDirectory: string): Promise<DaemonRecord | null> {
  try {
    const text = await readFile(join(runtimeDirectory, "run/daemon.json"), "utf8");
    return DaemonRecordSchema.parse(JSON.parse(text));
  } catch (error) {
    // A missing file is passed over silently; broken JSON or a pid of 0 is reported first.
    if (!isMissingFileError(error)) reportMainError(error, { site: "main.process.discovery" });
    return null;
  }
}
