import { randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { dirname } from "node:path";
import { createFileSync } from "@mivo/node/create-file";
import { seal, unseal } from "@mivo/node/sealed";
import type { HostSafeStorage } from "../../../../src/main/host";

/** Encrypts with a key that lies in a file of its own, which only this person can read. */
export function createSafeStorage(keyFile: string): HostSafeStorage {
  let known: Buffer | null = null;
  const key = () => {
    known ??= readOrCreateKey(keyFile);
    return known;
  };

  const encrypt = (text: string): Uint8Array => seal(key(), text);
  const decrypt = (bytes: Uint8Array): string => unseal(key(), bytes);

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
