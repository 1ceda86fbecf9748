import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { dirname } from "node:path";
import { createFileSync } from "@mivo/node/create-file";
import type { HostSafeStorage } from "../../../../src/main/host";

const VECTOR_BYTES = 12;
const TAG_BYTES = 16;

/** Encrypts with a key that lies in a file of its own, which only this person can read. */
export function createSafeStorage(keyFile: string): HostSafeStorage {
  let known: Buffer | null = null;
  const key = () => {
    known ??= readOrCreateKey(keyFile);
    return known;
  };

  const encrypt = (text: string): Uint8Array => {
    const vector = randomBytes(VECTOR_BYTES);
    const cipher = createCipheriv("aes-256-gcm", key(), vector);
    const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    return Buffer.concat([vector, cipher.getAuthTag(), sealed]);
  };

  const decrypt = (bytes: Uint8Array): string => {
    const vector = bytes.subarray(0, VECTOR_BYTES);
    const decipher = createDecipheriv("aes-256-gcm", key(), vector);
    decipher.setAuthTag(bytes.subarray(VECTOR_BYTES, VECTOR_BYTES + TAG_BYTES));
    const sealed = bytes.subarray(VECTOR_BYTES + TAG_BYTES);
    return Buffer.concat([decipher.update(sealed), decipher.final()]).toString("utf8");
  };

  return {
    isAvailable: () => true,
    backend: () => "key_file",
    encrypt,
    decrypt,
    encryptAsync: async (text) => encrypt(text),
    decryptAsync: async (bytes) => decrypt(bytes),
  };
}

function readOrCreateKey(path: string): Buffer {
  if (!existsSync(path)) {
    mkdirSync(dirname(path), { recursive: true });
    createFileSync(path, randomBytes(32), { mode: 0o600 });
  }
  return readFileSync(path);
}
