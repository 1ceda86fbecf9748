import { randomUUID } from "node:crypto";
import { rename, rm, writeFile } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { errorCode } from "../process/errors";

const RENAME_RETRY_DELAYS_MS = [10, 20, 40, 80, 160, 320, 370];

/** What Windows answers while a virus scanner or an indexer holds the file. */
const HELD_FILE_CODES = ["EPERM", "EBUSY", "EACCES"];

/** Renames a file; on Windows it waits up to a second for another program to let go of it. */
export async function renameWithRetry(from: string, to: string, signal?: AbortSignal): Promise<void> {
  for (const delay of RENAME_RETRY_DELAYS_MS) {
    try {
      return await rename(from, to);
    } catch (error) {
      if (process.platform !== "win32" || !HELD_FILE_CODES.includes(errorCode(error))) throw error;
    }
    await sleep(delay, undefined, { signal });
  }
  await rename(from, to);
}

interface AtomicWriteOptions {
  /** Permissions of the new file. */
  readonly mode?: number;
  /** Until the file is replaced, aborting leaves the old one. */
  readonly signal?: AbortSignal | undefined;
}

/** Replaces a file in one step: whoever reads it sees the old content or the new, never a mixture. */
export async function writeFileAtomic(
  file: string,
  data: string | Uint8Array,
  { mode, signal }: AtomicWriteOptions = {},
): Promise<void> {
  const temporary = `${file}.${randomUUID()}.tmp`;
  try {
    // Flushed: after a power cut the name could otherwise stand for a file without its content.
    await writeFile(temporary, data, { flag: "wx", flush: true, ...(mode !== undefined && { mode }) });
    signal?.throwIfAborted();
    await renameWithRetry(temporary, file, signal);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}
