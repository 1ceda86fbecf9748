import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { replaceFileSync } from "@mivo/node/replace-file";
import { readOrMake } from "../runtime/own-files";

// Each value has a file of its own, so that the command that writes one and the daemon that reads it need no lock.
// They are sealed with a key that lies beside them, where nobody brings another one: out of searches and backups of texts, not out of reach of the
// person's own programs.

const CIPHER = "aes-256-gcm";
const IV_BYTES = 12;
const TAG_BYTES = 16;

const folderOf = (directory: string) => join(directory, "secrets");
function fileOf(directory: string, name: string): string {
  if (!/^[\w-]+$/.test(name)) throw new Error("This is no name of a secret");
  return join(folderOf(directory), name);
}
const keyOf = (directory: string) => readOrMake(folderOf(directory), "key", () => randomBytes(32));

export function writeSecret(directory: string, name: string, value: string, key = keyOf(directory)): void {
  const file = fileOf(directory, name);
  mkdirSync(folderOf(directory), { recursive: true, mode: 0o700 });
  const iv = randomBytes(IV_BYTES);
  const cipher = createCipheriv(CIPHER, key, iv);
  const sealed = Buffer.concat([cipher.update(value, "utf8"), cipher.final()]);
  replaceFileSync(file, Buffer.concat([iv, cipher.getAuthTag(), sealed]), { mode: 0o600 });
}

export const hasSecret = (directory: string, name: string) => existsSync(fileOf(directory, name));

export function readSecret(directory: string, name: string, key = keyOf(directory)): string {
  const content = readFileSync(fileOf(directory, name));
  const decipher = createDecipheriv(CIPHER, key, content.subarray(0, IV_BYTES), {
    authTagLength: TAG_BYTES,
  });
  decipher.setAuthTag(content.subarray(IV_BYTES, IV_BYTES + TAG_BYTES));
  const text = [decipher.update(content.subarray(IV_BYTES + TAG_BYTES)), decipher.final()];
  return Buffer.concat(text).toString("utf8");
}

export const removeSecret = (directory: string, name: string) =>
  rmSync(fileOf(directory, name), { force: true });
