import { randomBytes } from "node:crypto";
import { constants } from "node:fs";
import { lstat, mkdir, open } from "node:fs/promises";
import { join } from "node:path";
import { createFile } from "@mivo/node/create-file";
import { GRANT_KEY_BYTES, GRANT_KEY_FILE } from "@mivo/node/folder-proof";
import { replaceFile } from "@mivo/node/replace-file";
import { isMissingFileError } from "../process/errors";

// The key with which the main process proves to the Runtime that a person chose a folder here.

export class WorkspaceGrantKeyError extends Error {
  /** Whether a new key may take the place of the file; what is not our file is left alone. */
  readonly replaceable: boolean;
  constructor(replaceable: boolean) {
    super("workspace grant credential is unavailable");
    this.replaceable = replaceable;
  }
}

/** Reads the key, if nobody but this person can have read or written it. */
export async function readGrantKey(path: string): Promise<Buffer> {
  const named = await lstat(path, { bigint: true });
  if (!named.isFile()) throw new WorkspaceGrantKeyError(false);
  // Windows has no such flag; the comparison below tells a swapped file there, too.
  const file = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    const opened = await file.stat({ bigint: true });
    const isSame = opened.isFile() && opened.dev === named.dev && opened.ino === named.ino;
    const uid = process.getuid?.();
    const isPrivate = uid === undefined || (opened.uid === BigInt(uid) && (opened.mode & 0o077n) === 0n);
    if (!isSame || !isPrivate || opened.size !== BigInt(GRANT_KEY_BYTES))
      throw new WorkspaceGrantKeyError(isSame);
    return await file.readFile();
  } finally {
    await file.close();
  }
}

/** The key of a folder, made when there is none that can be used. Processes that make one at once share it. */
export async function ensureGrantKey(directory: string): Promise<Buffer> {
  const path = join(directory, GRANT_KEY_FILE);
  let isReplaced = false;
  try {
    return await readGrantKey(path);
  } catch (error) {
    isReplaced = error instanceof WorkspaceGrantKeyError && error.replaceable;
    if (!isReplaced && !isMissingFileError(error)) throw error;
  }
  await mkdir(directory, { recursive: true, mode: 0o700 });
  const place = isReplaced ? replaceFile : createFile;
  await place(path, randomBytes(GRANT_KEY_BYTES), { mode: 0o600 });
  return readGrantKey(path);
}
