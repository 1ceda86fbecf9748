import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { rm } from "node:fs/promises";
import {
  type AccountVault,
  AccountVaultSchema,
  readFileOrNull,
  SecureStorageError,
  type StoredAccount,
  writePrivateFile,
} from "./vault";

const CIPHER = "aes-256-gcm";
/** Begins the file and is authenticated with it. */
const MAGIC = Buffer.from("mivo-vault-v1\0", "latin1");
const VECTOR_BYTES = 12;
const TAG_BYTES = 16;

export type UnlockProgress = (step: "waiting_for_credentials" | "starting") => void;

interface RuntimeKeyedVault {
  /** Takes the key that the Runtime hands over at each start. Fails when it does not open the file. */
  unlock(key: Uint8Array, progress: UnlockProgress, signal: AbortSignal): Promise<void>;
  readonly vault: AccountVault;
}

/** The account file, encrypted with a key that only the Runtime keeps. */
export function openRuntimeKeyedVault(
  file: string,
  /** Reads the file of a build that used the system's credential store; the system may ask the person. */
  decryptLegacy: (bytes: Uint8Array) => Promise<string>,
): RuntimeKeyedVault {
  let unlockedBy: Uint8Array | undefined;

  const currentKey = () => {
    if (!unlockedBy) throw new SecureStorageError();
    return unlockedBy;
  };
  const write = (key: Uint8Array, account: StoredAccount, signal?: AbortSignal) =>
    writePrivateFile(file, encrypt(key, JSON.stringify(account)), signal);

  const convert = async (
    bytes: Uint8Array,
    key: Uint8Array,
    progress: UnlockProgress,
    signal: AbortSignal,
  ) => {
    progress("waiting_for_credentials");
    try {
      const account = readAccount(await decryptLegacy(bytes));
      signal.throwIfAborted();
      await write(key, account, signal);
    } finally {
      progress("starting");
    }
  };

  return {
    async unlock(key, progress, signal) {
      const bytes = await readFileOrNull(file);
      signal.throwIfAborted();
      if (bytes && !isKeyed(bytes)) await convert(bytes, key, progress, signal);
      else if (bytes) decrypt(key, bytes);
      unlockedBy = key;
    },
    vault: {
      async read() {
        const bytes = await readFileOrNull(file);
        return bytes && readAccount(decrypt(currentKey(), bytes));
      },
      save: async (account) => write(currentKey(), account),
      clear: () => rm(file, { force: true }),
    },
  };
}

const isKeyed = (bytes: Buffer) => bytes.subarray(0, MAGIC.length).equals(MAGIC);

function encrypt(key: Uint8Array, text: string): Buffer {
  const vector = randomBytes(VECTOR_BYTES);
  const cipher = createCipheriv(CIPHER, key, vector, { authTagLength: TAG_BYTES }).setAAD(MAGIC);
  const encrypted = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
  return Buffer.concat([MAGIC, vector, cipher.getAuthTag(), encrypted]);
}

function decrypt(key: Uint8Array, bytes: Buffer): string {
  const tagStart = MAGIC.length + VECTOR_BYTES;
  const textStart = tagStart + TAG_BYTES;
  const vector = bytes.subarray(MAGIC.length, tagStart);
  const decipher = createDecipheriv(CIPHER, key, vector, { authTagLength: TAG_BYTES })
    .setAAD(MAGIC)
    .setAuthTag(bytes.subarray(tagStart, textStart));
  return Buffer.concat([decipher.update(bytes.subarray(textStart)), decipher.final()]).toString("utf8");
}

function readAccount(text: string): StoredAccount {
  try {
    return AccountVaultSchema.parse(JSON.parse(text));
  } catch (cause) {
    throw new Error("secure_storage", { cause });
  }
}
