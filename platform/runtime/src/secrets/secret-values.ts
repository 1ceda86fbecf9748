import { randomBytes } from "node:crypto";
import type { Keychain } from "@mivo/node/keychain";
import { hasSecret, readSecret, removeSecret, secretsOpen, writeSecret } from "./secret-files";

/** The values of projects' secrets, each sealed with a key that the system's keychain holds where there is one. */
export interface SecretValues {
  /** Fails with a `KeychainRefusal` where the keychain is there and refuses. */
  write(name: string, value: string): Promise<void>;
  has(name: string): boolean;
  /** Null where the keychain does not give out its key. */
  read(name: string): Promise<string | null>;
  remove(name: string): void;
}

/** What the keychain wants to see lies beside the value. */
const ticketOf = (name: string) => `${name}_ticket`;

export function createSecretValues(directory: string, keychain: Keychain | null): SecretValues {
  /** Each name has one value for good, so that coworkers that start need not wait for the keychain every time. */
  const known = new Map<string, string>();

  async function find(name: string): Promise<string | null> {
    if (!hasSecret(directory, ticketOf(name))) return readSecret(directory, name);
    const ticket = readSecret(directory, ticketOf(name));
    const key = ticket !== null && (await keychain?.read(name, ticket));
    return key ? readSecret(directory, name, Buffer.from(key, "hex")) : null;
  }

  return {
    async write(name, value) {
      await secretsOpen(directory);
      const key = randomBytes(32);
      const ticket = (await keychain?.keep(name, key.toString("hex"))) ?? null;
      if (ticket === null) return writeSecret(directory, name, value);
      writeSecret(directory, ticketOf(name), ticket);
      writeSecret(directory, name, value, key);
    },
    has: (name) => hasSecret(directory, name),
    async read(name) {
      const before = known.get(name);
      if (before !== undefined) return before;
      await secretsOpen(directory);
      const value = await find(name);
      if (value !== null) known.set(name, value);
      return value;
    },
    remove(name) {
      known.delete(name);
      removeSecret(directory, name);
      if (!hasSecret(directory, ticketOf(name))) return;
      removeSecret(directory, ticketOf(name));
      void keychain?.remove(name);
    },
  };
}
