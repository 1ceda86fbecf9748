import { rm } from "node:fs/promises";
import { seal, unseal } from "@mivo/node/sealed";
import {
  type AccountVault,
  AccountVaultSchema,
  readFileOrNull,
  SecureStorageError,
  type StoredAccount,
  writePrivateFile,
} from "./vault";

/** Begins the file and is authenticated with it. */
const MAGIC = Buffer.from("mivo-vault-v1\0", "latin1");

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
  decryptLegacy: (bytes: Uint8Array) => Promise<string | null>,
): RuntimeKeyedVault {
  let unlockedBy: Uint8Array | undefined;

  const currentKey = () => {
    if (!unlockedBy) throw new SecureStorageError();
    return unlockedBy;
  };
  const write = (key: Uint8Array, account: StoredAccount, signal?: AbortSignal) =>
    writePrivateFile(file, Buffer.concat([MAGIC, seal(key, JSON.stringify(account), MAGIC)]), signal);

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
      else if (bytes) open(key, bytes);
      unlockedBy = key;
    },
    vault: {
      async read() {
        const bytes = await readFileOrNull(file);
        return bytes && readAccount(open(currentKey(), bytes));
      },
      save: async (account) => write(currentKey(), account),
      clear: () => rm(file, { force: true }),
      hasLost: () => false,
    },
  };
}

const open = (key: Uint8Array, bytes: Buffer) => unseal(key, bytes.subarray(MAGIC.length), MAGIC);
const isKeyed = (bytes: Buffer) => bytes.subarray(0, MAGIC.length).equals(MAGIC);

function readAccount(text: string | null): StoredAccount {
  try {
    return AccountVaultSchema.parse(JSON.parse(text ?? ""));
  } catch (cause) {
    throw new Error("secure_storage", { cause });
  }
}
