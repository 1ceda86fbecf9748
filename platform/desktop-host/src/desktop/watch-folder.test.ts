import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { watchFolder } from "./watch-folder";

const taken = vi.hoisted(() => ({ isAll: false }));
vi.mock("node:fs", async (load) => {
  const fs = await load<typeof import("node:fs")>();
  const watch = (...given: Parameters<typeof fs.watch>) => {
    if (taken.isAll) throw Object.assign(new Error("too many open files"), { code: "EMFILE" });
    return fs.watch(...given);
  };
  return { ...fs, watch };
});

it.each([false, true])("tells what is new, also where other programs watch too much: %s", async (isAll) => {
  taken.isAll = isAll;
  const folder = await mkdtemp(join(tmpdir(), "mivo-watch-"));
  const heard = vi.fn();
  const stop = watchFolder(folder, heard);
  await writeFile(join(folder, "one"), "");
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith(["one"]));
  stop();
  await rm(folder, { recursive: true });
});
