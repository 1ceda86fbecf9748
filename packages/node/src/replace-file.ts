import { renameSync } from "node:fs";
import { rename } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { withReadyFile, withReadyFileSync } from "./ready-file";

// Replaces a file in one step: whoever reads it sees the old content or the new, never a mixture, also after a power
// cut. Whatever goes wrong, the old file stays as it is.

interface ReplaceOptions<Answer> {
  /** Permissions of the new file. */
  readonly mode?: number;
  /** A last look, once the new content lies ready in the file that it names. Unless it says yes, the old file stays. */
  readonly mayReplace?: (ready: string) => Answer;
}

interface AsyncReplaceOptions extends ReplaceOptions<boolean | Promise<boolean>> {
  /** Until the file is replaced, aborting leaves the old one. */
  readonly signal?: AbortSignal | undefined;
}

/** Gives whether the file was replaced, which only `mayReplace` can prevent. */
export const replaceFile = (
  file: string,
  content: string | Uint8Array,
  { mode, mayReplace, signal }: AsyncReplaceOptions = {},
): Promise<boolean> =>
  withReadyFile(file, content, mode, async (ready) => {
    const isWanted = (await mayReplace?.(ready)) ?? true;
    signal?.throwIfAborted();
    if (isWanted) await renameWithRetry(ready, file, signal);
    return isWanted;
  });

/** The same for what has to be on the disk before the call returns. */
export const replaceFileSync = (
  file: string,
  content: string | Uint8Array,
  { mode, mayReplace }: ReplaceOptions<boolean> = {},
): boolean =>
  withReadyFileSync(file, content, mode, (ready) => {
    const isWanted = mayReplace?.(ready) ?? true;
    if (isWanted) renameSyncWithRetry(ready, file);
    return isWanted;
  });

const RENAME_RETRY_DELAYS_MS = [10, 20, 40, 80, 160, 320, 370];

/** What Windows answers while a virus scanner or an indexer holds the file. */
const HELD_FILE_CODES: readonly unknown[] = ["EPERM", "EBUSY", "EACCES"];

function throwUnlessHeld(error: unknown): void {
  const { code } = (error ?? {}) as NodeJS.ErrnoException;
  if (process.platform !== "win32" || !HELD_FILE_CODES.includes(code)) throw error;
}

/** Renames a file; on Windows it waits up to a second for another program to let go of it. */
export async function renameWithRetry(from: string, to: string, signal?: AbortSignal): Promise<void> {
  for (const delay of RENAME_RETRY_DELAYS_MS) {
    try {
      return await rename(from, to);
    } catch (error) {
      throwUnlessHeld(error);
    }
    await sleep(delay, undefined, { signal });
  }
  await rename(from, to);
}

function renameSyncWithRetry(from: string, to: string): void {
  for (const delay of RENAME_RETRY_DELAYS_MS) {
    try {
      renameSync(from, to);
      return;
    } catch (error) {
      throwUnlessHeld(error);
    }
    // The one way to wait without giving way to others.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, delay);
  }
  renameSync(from, to);
}
