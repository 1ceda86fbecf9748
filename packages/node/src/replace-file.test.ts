import * as files from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { createFile, createFileSync } from "./create-file";
import { renameWithRetry, replaceFile, replaceFileSync } from "./replace-file";

vi.mock("node:fs/promises", { spy: true });

let folder = "";
beforeEach(async () => {
  folder = await files.mkdtemp(join(tmpdir(), "mivo-atomic-"));
});
afterEach(async () => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  await files.rm(folder, { recursive: true });
});

/** Another program holds the target for a number of attempts. */
function heldFor(attempts: number, platform: NodeJS.Platform) {
  vi.stubGlobal("process", Object.create(process, { platform: { value: platform } }));
  const rename = vi.mocked(files.rename).mockClear();
  for (let attempt = 0; attempt < attempts; attempt++)
    rename.mockRejectedValueOnce(Object.assign(new Error("held"), { code: "EACCES" }));
  return rename;
}

describe.each([
  ["replaceFile", replaceFile],
  ["replaceFileSync", async (...given: Parameters<typeof replaceFileSync>) => replaceFileSync(...given)],
])("%s", (_, replace) => {
  it("replaces the whole file and keeps to the permissions, whatever the process withholds", async () => {
    const file = join(folder, "state.json");
    await replace(file, "long old content");
    const umask = process.umask(0o077);
    await Promise.all([replace(file, "new", { mode: 0o664 }), replace(file, "new", { mode: 0o664 })]);
    process.umask(umask);
    expect(await files.readFile(file, "utf8")).toBe("new");
    expect((await files.stat(file)).mode & 0o777).toBe(0o664);
    expect(await files.readdir(folder)).toEqual(["state.json"]);
  });

  it("leaves the old file, and nothing else, where it may not or cannot be replaced", async () => {
    const file = join(folder, "state.json");
    await replace(file, "old");
    expect(await replace(file, "new", { mayReplace: () => false })).toBe(false);
    const fails = () => {
      throw new Error("gone");
    };
    await expect(replace(file, "new", { mayReplace: fails })).rejects.toThrow("gone");
    expect(await files.readFile(file, "utf8")).toBe("old");
    await files.mkdir(join(folder, "folder/full"), { recursive: true });
    await expect(replace(join(folder, "folder"), "new")).rejects.toThrow("rename");
    expect((await files.readdir(folder)).sort()).toEqual(["folder", "state.json"]);
  });
});

it.each([
  ["createFile", createFile],
  ["createFileSync", async (...given: Parameters<typeof createFileSync>) => createFileSync(...given)],
])("%s lets one of several win, whose content stays", async (_, create) => {
  const file = join(folder, "key");
  const names = ["a", "b", "c"];
  const won = await Promise.all(names.map((name) => create(file, name, { mode: 0o600 })));
  expect(won.filter(Boolean)).toHaveLength(1);
  expect(await files.readFile(file, "utf8")).toBe(names[won.indexOf(true)]);
  expect((await files.stat(file)).mode & 0o777).toBe(0o600);
  expect(await files.readdir(folder)).toEqual(["key"]);
  await expect(create(join(folder, "missing/key"), "a")).rejects.toThrow("ENOENT");
});

describe("a rename to a file that another program holds", () => {
  it("waits for it on Windows", async () => {
    const rename = heldFor(4, "win32");
    await replaceFile(join(folder, "a"), "new");
    expect(rename).toHaveBeenCalledTimes(5);
    expect(await files.readFile(join(folder, "a"), "utf8")).toBe("new");
  });

  it("gives up after a second", async () => {
    const rename = heldFor(9, "win32");
    await expect(renameWithRetry("a", "b")).rejects.toThrow("held");
    expect(rename).toHaveBeenCalledTimes(8);
  });

  it("fails at once elsewhere", async () => {
    const rename = heldFor(1, "linux");
    await expect(renameWithRetry("a", "b")).rejects.toThrow("held");
    expect(rename).toHaveBeenCalledTimes(1);
  });

  it("stops waiting when it is aborted", async () => {
    const rename = heldFor(9, "win32");
    await expect(renameWithRetry("a", "b", AbortSignal.timeout(5))).rejects.toThrow("aborted");
    expect(rename).toHaveBeenCalledTimes(1);
  });
});
