/*
 * Checks the handling of the key file on a real disk: processes that start together share one key,
 * an unfit key is replaced, and a link in its place is left alone. The "runtime" directory does
 * not exist when a test begins, so ensureGrantKey has to make it.
 */
import { chmod, mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { GRANT_KEY_FILE } from "@mivo/node/folder-proof";
import { afterEach, beforeEach, expect, it } from "vitest";
import { buildProgram, startProgram } from "../storage/testing";
import { ensureGrantKey } from "./grant-key";

let folder: string;
let directory: string;
let file: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "mivo-grant-"));
  directory = join(folder, "runtime");
  file = join(directory, GRANT_KEY_FILE);
});
afterEach(() => rm(folder, { recursive: true }));

it("makes one key for all processes that need it at once", async () => {
  const script = `import { ensureGrantKey } from "./../folders/grant-key";
    console.log((await ensureGrantKey(process.argv[2])).toString("hex"));`;
  const program = await buildProgram(folder, script);
  // Six separate processes share nothing but the disk, so agreement among them must come from the
  // file.
  const keys = await Promise.all(Array.from({ length: 6 }, () => startProgram(program, directory).output));
  expect(new Set(keys).size).toBe(1);
  // 32 bytes give 64 hex digits, and console.log adds the line break.
  expect(keys[0]).toMatch(/^[0-9a-f]{64}\n$/);
  // No temporary file may be left beside the key.
  expect(await readdir(directory)).toEqual([GRANT_KEY_FILE]);
  expect([(await stat(directory)).mode & 0o777, (await stat(file)).mode & 0o777]).toEqual([0o700, 0o600]);
});

it("replaces a key that is damaged or that others could read", async () => {
  const first = await ensureGrantKey(directory);
  expect(await ensureGrantKey(directory)).toEqual(first);
  // Lets the group and others read the file, which makes the key unfit although its bytes are
  // intact.
  await chmod(file, 0o644);
  const second = await ensureGrantKey(directory);
  expect(second).not.toEqual(first);
  // One byte short, at 31 bytes. Writing to an existing file keeps its mode, so the length is the
  // only thing wrong.
  await writeFile(file, first.subarray(1));
  expect(await ensureGrantKey(directory)).toHaveLength(32);
  expect(await readdir(directory)).toEqual([GRANT_KEY_FILE]);
});

it("leaves alone what is not its file", async () => {
  await ensureGrantKey(directory);
  const elsewhere = join(folder, "elsewhere");
  // The target has the right length and mode, so the refusal below can only be due to the link.
  await writeFile(elsewhere, "x".repeat(32), { mode: 0o600 });
  await rm(file);
  await symlink(elsewhere, file);
  await expect(ensureGrantKey(directory)).rejects.toThrow("workspace grant credential is unavailable");
  expect(await readFile(file, "utf8")).toBe("x".repeat(32));
});
