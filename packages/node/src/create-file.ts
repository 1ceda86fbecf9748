import { linkSync } from "node:fs";
import { link } from "node:fs/promises";
import { withReadyFile, withReadyFileSync } from "./ready-file";

// Creates a file with its whole content at once. Of several programs that do so at the same time, one gets true.

interface CreateOptions {
  /** Permissions of the new file. */
  readonly mode?: number;
}

/** False where there is one already. */
function isTaken(error: unknown): false {
  if ((error as NodeJS.ErrnoException | null)?.code !== "EEXIST") throw error;
  return false;
}

/** Gives whether the file was created: false where there is one already. */
export const createFile = (
  file: string,
  content: string | Uint8Array,
  { mode }: CreateOptions = {},
): Promise<boolean> =>
  withReadyFile(file, content, mode, (ready) => link(ready, file).then(() => true, isTaken));

/** The same for what has to be on the disk before the call returns. */
export const createFileSync = (
  file: string,
  content: string | Uint8Array,
  { mode }: CreateOptions = {},
): boolean =>
  withReadyFileSync(file, content, mode, (ready) => {
    try {
      linkSync(ready, file);
      return true;
    } catch (error) {
      return isTaken(error);
    }
  });
