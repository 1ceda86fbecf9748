import { existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createKeptKey } from "./kept-key";
import type { Keychain } from "./keychain";

const OLD = Buffer.alloc(32, 7);

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "mivo-key-"));
  file = join(folder, "key");
});
afterEach(() => rmSync(folder, { recursive: true }));

function testKeychain() {
  const texts = new Map<string, string>();
  let isLocked = false;
  const keychain: Keychain = {
    async keep(name, text) {
      if (isLocked) throw new Error("locked");
      texts.set(name, text);
      return "";
    },
    read: async (name) => (isLocked ? null : (texts.get(name) ?? null)),
    remove: async (name) => void texts.delete(name),
  };
  const lock = (next: boolean) => {
    isLocked = next;
  };
  return { keychain, lock };
}

/** As one run of a program has it. */
const start = (keychain: Keychain | null, isFenced: boolean) =>
  createKeptKey(file, keychain, async () => isFenced);

it.each([
  { has: "a keychain", keychain: true, isFenced: false, isKept: true, isInFile: false },
  { has: "a keychain and a fence", keychain: true, isFenced: true, isKept: true, isInFile: true },
  { has: "a fence", keychain: false, isFenced: true, isKept: true, isInFile: true },
  { has: "neither", keychain: false, isFenced: false, isKept: false, isInFile: false },
])("is kept where it is safe on a computer with $has", async ({ keychain, isFenced, isKept, isInFile }) => {
  const given = keychain ? testKeychain().keychain : null;
  for (const old of [null, OLD]) {
    if (old) writeFileSync(file, old);
    const run = start(given, isFenced);
    expect(await run.find()).toEqual(old);
    const key = await run.findOrMake();
    if (old) expect(key).toEqual(old);
    await expect.poll(() => [existsSync(file), existsSync(`${file}_ticket`)]).toEqual([isInFile, keychain]);
    expect(await run.find()).toEqual(key);
    expect(await start(given, isFenced).find()).toEqual(isKept ? key : null);
    for (const name of [file, `${file}_ticket`]) rmSync(name, { force: true });
  }
});

it("waits in a locked keychain, and makes room for another one where nobody unlocks that", async () => {
  const { keychain, lock } = testKeychain();
  const key = await start(keychain, true).findOrMake();
  await expect.poll(() => existsSync(`${file}_ticket`)).toBe(true);
  lock(true);
  expect(await start(keychain, true).find()).toEqual(key);
  lock(false);
  expect(await start(keychain, true).findOrMake()).toEqual(key);
  expect(existsSync(file)).toBe(false);

  lock(true);
  const run = start(keychain, true);
  expect(await run.find()).toBeNull();
  lock(false);
  expect(await run.find()).toEqual(key);

  lock(true);
  const next = await start(keychain, true).findOrMake();
  expect(next).not.toEqual(key);
  expect(await start(keychain, true).find()).toEqual(next);
});
