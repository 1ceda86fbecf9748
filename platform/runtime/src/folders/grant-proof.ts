import { timingSafeEqual } from "node:crypto";
import { closeSync, constants, fstatSync, openSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { folderProof, GRANT_KEY_BYTES, GRANT_KEY_FILE } from "@mivo/node/folder-proof";

/** A proof that someone else finds later is worth nothing. */
const PROOF_LIFE_MS = 60_000;

interface FolderGrant {
  readonly source: string;
  readonly folder: string;
  /** Milliseconds since the epoch. */
  readonly at: number;
  readonly proof: string;
}

/** Whether the application's main process says that the person has just chosen the folder. */
export function isGrantProven(directory: string, grant: FolderGrant, now: number): boolean {
  const key = readKey(join(directory, GRANT_KEY_FILE));
  if (!key || Math.abs(now - grant.at) > PROOF_LIFE_MS) return false;
  const expected = folderProof(key, grant);
  const given = Buffer.from(grant.proof, "hex");
  return given.length === expected.length && timingSafeEqual(given, expected);
}

/** Null for a key that somebody else can have read or written. */
function readKey(path: string): Buffer | null {
  let file: number;
  try {
    file = openSync(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  } catch {
    return null;
  }
  try {
    const stats = fstatSync(file);
    const uid = process.getuid?.();
    const isPrivate = uid === undefined || (stats.uid === uid && (stats.mode & 0o077) === 0);
    return stats.isFile() && stats.size === GRANT_KEY_BYTES && isPrivate ? readFileSync(file) : null;
  } finally {
    closeSync(file);
  }
}
