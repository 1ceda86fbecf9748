import {
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  emptyFolder,
  inFolder,
  inFolderSync,
  LiesElsewhere,
  makeFolderBelow,
  openReal,
  openRealSync,
} from "./real-folder";
import { replaceFileSync } from "./replace-file";

let home: string;
let own: string;
let foreign: string;
beforeEach(() => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "mivo-real-folder-")));
  own = makeFolderBelow(home, "own/tasks");
  foreign = makeFolderBelow(home, "foreign");
  writeFileSync(join(foreign, "note"), "foreign");
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

/** Puts a link in the folder's place, as a script may at any moment. */
function swap(): void {
  renameSync(own, `${own}-kept`);
  symlinkSync(foreign, own);
}

it.runIf(process.platform === "linux")("stays in the folder that it opened, whatever takes its place", () => {
  inFolderSync(own, (folder) => {
    swap();
    replaceFileSync(join(folder, "note"), "own");
  });
  expect(readFileSync(join(`${own}-kept`, "note"), "utf8")).toBe("own");
  expect(readFileSync(join(foreign, "note"), "utf8")).toBe("foreign");
});

it("opens nothing behind a link, makes nothing there and removes nothing", async () => {
  swap();
  const note = join(own, "note");
  expect(() => openRealSync(note)).toThrow(LiesElsewhere);
  await expect(openReal(note)).rejects.toThrow(LiesElsewhere);
  await expect(inFolder(own, async () => {})).rejects.toThrow(LiesElsewhere);
  expect(() => makeFolderBelow(home, "own/tasks/deep/deeper")).toThrow(LiesElsewhere);
  mkdirSync(join(home, "own/data"));
  writeFileSync(join(home, "own/data/kept"), "");
  emptyFolder(join(home, "own"), (path) => path === "data/kept");
  expect(readdirSync(join(home, "own"), { recursive: true }).sort()).toEqual(["data", "data/kept"]);
  expect(existsSync(join(foreign, "deep"))).toBe(false);
  expect(readFileSync(join(foreign, "note"), "utf8")).toBe("foreign");
  closeSync(openRealSync(join(foreign, "note")));
});
