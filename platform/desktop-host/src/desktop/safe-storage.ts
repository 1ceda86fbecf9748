import { findFenceObstacle } from "@mivo/node/fence";
import { createKeptKey } from "@mivo/node/kept-key";
import type { Keychain } from "@mivo/node/keychain";
import { seal, unseal } from "@mivo/node/sealed";
import type { HostSafeStorage, SafeStorageBackend } from "../../../../src/main/host";

const KEYCHAINS: Partial<Record<NodeJS.Platform, SafeStorageBackend>> = {
  darwin: "keychain",
  win32: "data_protection",
};

/** Seals with one key, which lies in a file only where a fence keeps coworkers from what that opens. */
export function createSafeStorage(
  keyFile: string,
  keychain: Keychain | null,
  canHide = async () => (await findFenceObstacle()) === null,
): HostSafeStorage {
  const key = createKeptKey(keyFile, keychain, canHide);
  return {
    isAvailable: () => true,
    backend: () => (keychain ? (KEYCHAINS[process.platform] ?? "secret_service") : "key_file"),
    encrypt: async (text) => seal(await key.findOrMake(), text),
    async decrypt(bytes) {
      const found = await key.find();
      return found && unseal(found, bytes);
    },
  };
}
