import { randomUUID } from "node:crypto";
import {
  closeSync,
  fchmodSync,
  fstatSync,
  fsyncSync,
  openSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { open, rename, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

// Replaces a file in one step: whoever reads it sees the old content or the new, never a mixture, also after a power
// cut. Whatever goes wrong, the old file stays as it is and nothing is left beside it.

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

/** In the same folder, since only within one disk a file can take another's place. */
const nameBeside = (file: string): string => join(dirname(file), `.${randomUUID()}.tmp`);

/** Whether the new file lacks permissions that it should have: the process may have been told to withhold some. */
const lacks = (mode: number | undefined, given: number): mode is number =>
  mode !== undefined && (mode & ~given & 0o777) !== 0;

/** Gives whether the file was replaced, which only `mayReplace` can prevent. */
export async function replaceFile(
  file: string,
  content: string | Uint8Array,
  { mode, mayReplace, signal }: AsyncReplaceOptions = {},
): Promise<boolean> {
  const ready = nameBeside(file);
  try {
    const handle = await open(ready, "wx", mode);
    try {
      await handle.writeFile(content);
      if (lacks(mode, (await handle.stat()).mode)) await handle.chmod(mode);
      // The name could otherwise stand for a file without its content.
      await handle.sync();
    } finally {
      await handle.close();
    }
    const isWanted = (await mayReplace?.(ready)) ?? true;
    signal?.throwIfAborted();
    if (isWanted) await renameWithRetry(ready, file, signal);
    else await rm(ready);
    return isWanted;
  } catch (error) {
    await rm(ready, { force: true }).catch(() => {});
    throw error;
  }
}

/** The same for what has to be on the disk before the call returns. */
export function replaceFileSync(
  file: string,
  content: string | Uint8Array,
  { mode, mayReplace }: ReplaceOptions<boolean> = {},
): boolean {
  const ready = nameBeside(file);
  try {
    const handle = openSync(ready, "wx", mode);
    try {
      writeFileSync(handle, content);
      if (lacks(mode, fstatSync(handle).mode)) fchmodSync(handle, mode);
      fsyncSync(handle);
    } finally {
      closeSync(handle);
    }
    const isWanted = mayReplace?.(ready) ?? true;
    if (isWanted) renameSyncWithRetry(ready, file);
    else rmSync(ready);
    return isWanted;
  } catch (error) {
    try {
      rmSync(ready, { force: true });
    } catch {
      // What went wrong first is what counts.
    }
    throw error;
  }
}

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
