import { chmodSync, readdirSync, realpathSync, rmSync } from "node:fs";
import { rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { inFolderSync } from "./real-folder";

// Some programs close the folders that they have unpacked, such as Go its packages, and then nobody can empty them.

const WHOLE = { recursive: true, force: true, maxRetries: 3 } as const;

function openFolders(path: string): void {
  inFolderSync(path, (folder) => {
    chmodSync(folder, 0o700);
    for (const entry of readdirSync(folder, { withFileTypes: true }))
      if (entry.isDirectory()) openFolders(join(path, entry.name));
  });
}

function openIfClosed(path: string, error: unknown): void {
  if ((error as NodeJS.ErrnoException).code !== "EACCES") throw error;
  openFolders(join(realpathSync(dirname(path)), basename(path)));
}

/** Removes a folder with all that is in it, if it is there. */
export async function removeFolder(path: string): Promise<void> {
  await rm(path, WHOLE).catch((error: unknown) => {
    openIfClosed(path, error);
    return rm(path, WHOLE);
  });
}

export function removeFolderSync(path: string): void {
  try {
    rmSync(path, WHOLE);
  } catch (error) {
    openIfClosed(path, error);
    rmSync(path, WHOLE);
  }
}
