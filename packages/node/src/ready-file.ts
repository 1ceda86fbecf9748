import { randomUUID } from "node:crypto";
import { closeSync, fchmodSync, fstatSync, fsyncSync, openSync, rmSync, writeFileSync } from "node:fs";
import { open, rm } from "node:fs/promises";
import { dirname, join } from "node:path";

// A new file first gets ready under another name, so that nobody ever reads half of it.

/** In the same folder, since only within one disk a file can get another's place. */
const nameBeside = (file: string): string => join(dirname(file), `.${randomUUID()}.tmp`);

/** Whether the new file lacks permissions that it should have: the process may have been told to withhold some. */
const lacks = (mode: number | undefined, given: number): mode is number =>
  mode !== undefined && (mode & ~given & 0o777) !== 0;

/** Has `place` bring the finished content to where it belongs, and leaves nothing else behind, whatever goes wrong. */
export async function withReadyFile<Answer>(
  file: string,
  content: string | Uint8Array,
  mode: number | undefined,
  place: (ready: string) => Promise<Answer>,
): Promise<Answer> {
  const ready = nameBeside(file);
  try {
    const handle = await open(ready, "wx", mode);
    try {
      await handle.writeFile(content);
      if (lacks(mode, (await handle.stat()).mode)) await handle.chmod(mode);
      // After a power cut the name could otherwise stand for a file without its content.
      await handle.sync();
    } finally {
      await handle.close();
    }
    return await place(ready);
  } finally {
    await rm(ready, { force: true }).catch(() => {});
  }
}

export function withReadyFileSync<Answer>(
  file: string,
  content: string | Uint8Array,
  mode: number | undefined,
  place: (ready: string) => Answer,
): Answer {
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
    return place(ready);
  } finally {
    try {
      rmSync(ready, { force: true });
    } catch {
      // What went wrong before is what counts.
    }
  }
}
