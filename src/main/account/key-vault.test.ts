import { randomBytes } from "node:crypto";
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { openRuntimeKeyedVault, type UnlockProgress } from "./key-vault";
import type { StoredAccount } from "./vault";

const ACCOUNT: StoredAccount = {
  refresh_token: "token",
  user_id: "ada",
  organization_id: "org",
  email: "ada@example.com",
  picture_url: null,
  provider: null,
  name: "Ada",
};
const KEY = randomBytes(32);

let file: string;
beforeEach(async () => {
  file = join(await mkdtemp(join(tmpdir(), "vault-")), "account.enc");
});
afterEach(() => rm(join(file, ".."), { recursive: true }));

const open = () => openRuntimeKeyedVault(file, async (bytes) => Buffer.from(bytes).toString());
const signal = new AbortController().signal;
const quietly: UnlockProgress = () => {};

it("opens only with the key that it was written with", async () => {
  const { unlock, vault } = open();
  await expect(vault.save(ACCOUNT)).rejects.toThrow("secure_storage");
  await unlock(KEY, quietly, signal);
  expect(await vault.read()).toBeNull();
  await vault.save(ACCOUNT);

  const next = open();
  await expect(next.vault.read()).rejects.toThrow("secure_storage");
  await expect(next.unlock(randomBytes(32), quietly, signal)).rejects.toThrow();
  await next.unlock(KEY, quietly, signal);
  expect(await next.vault.read()).toEqual(ACCOUNT);
});

it("takes over the file of an earlier build, unless that is given up meanwhile", async () => {
  const legacy = JSON.stringify(ACCOUNT);
  await writeFile(file, legacy);
  const quit = new AbortController();
  await expect(open().unlock(KEY, () => quit.abort(), quit.signal)).rejects.toThrow();
  expect(await readFile(file, "utf8")).toBe(legacy);

  const steps: string[] = [];
  const { unlock, vault } = open();
  await unlock(KEY, (step) => steps.push(step), signal);
  expect(steps).toEqual(["waiting_for_credentials", "starting"]);
  expect((await readFile(file)).subarray(0, 14).toString()).toBe("mivo-vault-v1\0");
  expect(await vault.read()).toEqual(ACCOUNT);
});
