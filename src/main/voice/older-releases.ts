import { lstat, readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { filesBelow } from "@mivo/node/files-below";
import { isMissingFileError, reportMainError } from "../process/errors";
import type { VoiceInstallLayout } from "./install-layout";
import type { ReleaseFile } from "./release";

const NUMBERED = /^v\d+\.\d+\.\d+$/;

/** The folders of earlier releases that were installed here. */
export async function findOlderReleases(
  root: string,
  tag: string,
  executable: ReleaseFile,
): Promise<readonly string[]> {
  if (!NUMBERED.test(tag)) return [];
  const names = await readdir(root).catch((error) => {
    if (isMissingFileError(error)) return [];
    throw error;
  });
  const older = names.filter(
    (name) => NUMBERED.test(name) && name.localeCompare(tag, "en", { numeric: true }) < 0,
  );
  const folders: string[] = [];
  for (const name of older) {
    const folder = join(root, name);
    try {
      if ((await lstat(join(folder, executable.path))).isFile()) folders.push(folder);
    } catch (cause) {
      if (isMissingFileError(cause)) continue;
      const error = new Error("Previous Voice files could not be inspected", { cause });
      reportMainError(error, { site: "main.voice.install-status" });
    }
  }
  return folders;
}

/** Removes earlier releases, and gives the folders that it could not remove. */
export async function removeOlderReleases(
  folders: readonly string[],
  executable: ReleaseFile,
  layout: Pick<VoiceInstallLayout, "ownedParents">,
): Promise<readonly string[]> {
  const left: string[] = [];
  for (const folder of folders)
    try {
      if (await layout.ownedParents(executable, false, folder)) await rm(folder, { recursive: true });
    } catch (cause) {
      left.push(folder);
      const error = new Error("Previous Voice files could not be removed", { cause });
      reportMainError(error, { site: "main.voice.cleanup" });
    }
  return left;
}

/** What all files below a folder take; null when that cannot be told. */
export async function folderBytes(root: string): Promise<number | null> {
  try {
    const sizes = (await filesBelow(root)).map(async (file) => (await lstat(file)).size);
    return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
  } catch (cause) {
    if (isMissingFileError(cause)) return 0;
    const error = new Error("Voice file sizes could not be inspected", { cause });
    reportMainError(error, { site: "main.voice.install-status" });
    return null;
  }
}
