import * as files from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { renameWithRetry, writeFileAtomic } from "./atomic";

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

describe("an atomic write", () => {
  it("replaces the whole file", async () => {
    const file = join(folder, "state.json");
    await writeFileAtomic(file, "long old content");
    await Promise.all([writeFileAtomic(file, "new"), writeFileAtomic(file, "new")]);
    expect(await files.readFile(file, "utf8")).toBe("new");
    expect(await files.readdir(folder)).toEqual(["state.json"]);
  });

  it("leaves nothing behind when the target cannot be replaced", async () => {
    await files.mkdir(join(folder, "state.json/full"), { recursive: true });
    await expect(writeFileAtomic(join(folder, "state.json"), "new")).rejects.toThrow("rename");
    expect(await files.readdir(folder)).toEqual(["state.json"]);
  });
});

describe("a rename to a file that another program holds", () => {
  it("waits for it on Windows", async () => {
    const rename = heldFor(4, "win32");
    await writeFileAtomic(join(folder, "a"), "new");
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
