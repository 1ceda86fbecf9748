import { mkdir, readFile, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { replaceFile } from "@mivo/node/replace-file";
import { PROVIDERS } from "@mivo/shared/account/contract";
import { z } from "zod";
import { buildSettings } from "../app/build-settings";
import type { HostSafeStorage } from "../host";
import { isMissingFileError } from "../process/errors";

/** Pictures come over https. The sign-in service of a development build serves its own on this computer. */
export function isPictureUrl(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const { protocol, origin } = new URL(url);
  return protocol === "https:" || origin === buildSettings.signInOrigin;
}

/** The signed-in account as it outlives a restart. */
export const AccountVaultSchema = z.object({
  /** Good for one use: each refresh gives the next one. */
  refresh_token: z.string().min(1),
  user_id: z.string().min(1),
  organization_id: z.string().min(1),
  email: z.email(),
  picture_url: z.string().refine(isPictureUrl).nullable().default(null),
  provider: z.enum(PROVIDERS).nullable().default(null),
  name: z.string().min(1).max(256).nullable().default(null),
  /** Whether the organisation allows telemetry, as the account service last said. */
  runtime_telemetry: z.strictObject({ telemetry: z.boolean() }).optional(),
});
export type StoredAccount = z.infer<typeof AccountVaultSchema>;

export interface AccountVault {
  /** null when nobody is signed in. */
  read(): Promise<StoredAccount | null>;
  save(account: StoredAccount): Promise<void>;
  clear(): Promise<void>;
  /** Whether somebody was signed in, and the system could not keep that until now. */
  hasLost(): boolean;
}

export const accountFilePath = (folder: string): string => join(folder, "account.enc");

/** Nothing can be encrypted here, or not yet. The page knows the failure by this message. */
export class SecureStorageError extends Error {
  constructor() {
    super("secure_storage");
  }
}

/** The account file, encrypted by the system's credential store, which answers once the host is ready. */
export function openAccountVault(
  file: string,
  storage: HostSafeStorage,
  platform: NodeJS.Platform,
  whenReady: () => Promise<void>,
): AccountVault {
  const assertAvailable = async () => {
    await whenReady();
    const isPlain = platform === "linux" && storage.backend() === "basic_text";
    if (!storage.isAvailable() || isPlain) throw new SecureStorageError();
  };
  let isLost = false;
  return {
    async read() {
      const bytes = await readFileOrNull(file);
      if (!bytes) return null;
      await assertAvailable();
      const text = await storage.decrypt(bytes);
      isLost = text === null;
      return text === null ? null : AccountVaultSchema.parse(JSON.parse(text));
    },
    async save(account) {
      await assertAvailable();
      await writePrivateFile(file, await storage.encrypt(JSON.stringify(account)));
      isLost = false;
    },
    async clear() {
      await rm(file, { force: true });
      isLost = false;
    },
    hasLost: () => isLost,
  };
}

export async function readFileOrNull(file: string): Promise<Buffer | null> {
  try {
    return await readFile(file);
  } catch (error) {
    if (isMissingFileError(error)) return null;
    throw error;
  }
}

/** Writes a file whole or not at all, for this person's eyes only. */
export async function writePrivateFile(
  file: string,
  data: string | Uint8Array,
  signal?: AbortSignal,
): Promise<void> {
  await mkdir(dirname(file), { recursive: true });
  await replaceFile(file, data, { mode: 0o600, signal });
}
