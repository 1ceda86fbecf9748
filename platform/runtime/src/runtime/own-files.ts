import { randomBytes, randomUUID } from "node:crypto";
import { mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { createFileSync } from "@mivo/node/create-file";

/** Reads a file that is made once and never changes. Of two programs that make it at once, one wins for both. */
export function readOrMake(directory: string, name: string, make: () => Buffer): Buffer {
  const file = join(directory, name);
  try {
    return readFileSync(file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
  }
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  createFileSync(file, make(), { mode: 0o600 });
  return readFileSync(file);
}

/** Names this installation in reports. */
export const readInstallId = (directory: string): string =>
  readOrMake(directory, "install-id", () => Buffer.from(randomUUID())).toString("utf8");

/** Unlocks the application's account file. */
export const readVaultKey = (directory: string): Buffer =>
  readOrMake(directory, "vault.key", () => randomBytes(32));
