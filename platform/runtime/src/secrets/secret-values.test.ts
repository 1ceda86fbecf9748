import { chmodSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { createKeychain, KeychainRefusal } from "@mivo/node/keychain";
import { afterEach, beforeEach, expect, it } from "vitest";
import { openSecrets, readSecret, secretsOpen, writeSecret } from "./secret-files";
import { createSecretValues } from "./secret-values";

/** Keeps each text in a file named after its place, as long as nobody has locked it. */
const KEYCHAIN = `#!/bin/sh
store="$(dirname "$0")/store"
[ -e "$store/locked" ] && exit 1
action=$1; shift
[ "$action" = store ] && shift
file="$store/$2-$4"
case $action in
  store) cat > "$file";;
  lookup) cat "$file" 2>/dev/null;;
  clear) rm -f "$file";;
esac
`;

let home: string;
const store = () => join(home, "bin/store");
const keychain = (environment: Readonly<Record<string, string>> = {}) =>
  createKeychain({ PATH: `${join(home, "bin")}${delimiter}${process.env.PATH}`, ...environment }, "linux");
const open = (environment: Readonly<Record<string, string>> = {}) =>
  createSecretValues(join(home, "runtime"), keychain(environment));

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "mivo-keychain-"));
  mkdirSync(store(), { recursive: true });
  writeFileSync(join(home, "bin/secret-tool"), KEYCHAIN);
  chmodSync(join(home, "bin/secret-tool"), 0o755);
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

it.skipIf(process.platform === "win32")("seals values with keys that the keychain holds", async () => {
  const value = `a long\n${"key ".repeat(2000)}`;
  await open().write("intake_1", value);
  const [entry = ""] = readdirSync(store());
  expect(readFileSync(join(store(), entry), "utf8")).toMatch(/^[0-9a-f]{64}$/);
  expect(await open().read("intake_1")).toBe(value);

  writeFileSync(join(store(), "locked"), "");
  expect(await open().read("intake_1")).toBeNull();
  await expect(open().write("intake_2", value)).rejects.toThrow(KeychainRefusal);
  expect(open().has("intake_2")).toBe(false);
  rmSync(join(store(), "locked"));

  const values = open();
  values.remove("intake_1");
  await expect.poll(() => readdirSync(store())).toEqual([]);
  expect(values.has("intake_1")).toBe(false);
});

it("does without a keychain where there is none", async () => {
  const alone = open({ PATH: "" });
  await alone.write("intake_1", "value");
  expect(await open().read("intake_1")).toBe("value");
});

it.skipIf(process.platform === "win32")(
  "gives the keychain the key of all secrets, and loses none while that is missing or locked",
  async () => {
    const directory = join(home, "runtime");
    const failed = (error: unknown) => expect.fail(String(error));
    const canHide = async () => true;
    const start = (...environment: Parameters<typeof keychain>) =>
      openSecrets(directory, keychain(...environment), { isDaemon: true, failed, canHide });
    const hasKeyBeside = () => readdirSync(join(directory, "secrets")).includes("key");
    const lock = join(store(), "locked");

    // As starts store it that find no keychain, or a locked one.
    writeSecret(directory, "one", "first");
    await start({ PATH: "" });
    writeFileSync(lock, "");
    await start();
    expect([readSecret(directory, "one"), hasKeyBeside()]).toEqual(["first", true]);
    rmSync(lock);

    // The old key goes once the keychain has given it out at another start.
    await start();
    expect([readSecret(directory, "one"), hasKeyBeside()]).toEqual(["first", true]);
    await start();
    expect([readSecret(directory, "one"), hasKeyBeside()]).toEqual(["first", false]);

    writeFileSync(lock, "");
    await start();
    expect(readSecret(directory, "one")).toBeNull();
    writeSecret(directory, "two", "second");
    expect(readSecret(directory, "two")).toBe("second");
    rmSync(lock);

    await start();
    await secretsOpen(directory);
    expect([readSecret(directory, "one"), readSecret(directory, "two")]).toEqual(["first", "second"]);
    expect(hasKeyBeside()).toBe(false);
  },
);

it.skipIf(process.platform === "win32")(
  "leaves no key beside the secrets that coworkers could read",
  async () => {
    const directory = join(home, "runtime");
    const failed = (error: unknown) => expect.fail(String(error));
    writeSecret(directory, "one", "first");
    await openSecrets(directory, keychain(), { isDaemon: true, failed, canHide: async () => false });
    expect(readdirSync(join(directory, "secrets")).sort()).toEqual(["key_ticket", "one"]);
    expect(readSecret(directory, "one")).toBe("first");
  },
);
