import { mkdir, mkdtemp, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { OPEN_LOCAL_PATH_CHANNEL } from "@mivo/shared/bridge/channels";
import { afterAll, beforeAll, expect, it } from "vitest";
import { testChannels } from "../runtime/testing";
import { decodeLocalPath, registerOpenLocalPathIpc } from "./local-path";
import { isProgram } from "./programs";

it.each<[string, string | undefined, NodeJS.Platform, string | undefined]>([
  ["file:///C:/My%20notes/a.txt", undefined, "win32", "C:\\My notes\\a.txt"],
  ["FILE:///home/a%20b", undefined, "linux", "/home/a b"],
  ["/c:/notes/", undefined, "win32", "c:\\notes"],
  ["C:/", undefined, "win32", "C:\\"],
  ["/a/../b%25", undefined, "linux", "/b%"],
  ["notes/a.txt", "/projects", "linux", "/projects/notes/a.txt"],
  ["notes/a.txt", "work", "linux", undefined],
  ["notes/a.txt", undefined, "linux", undefined],
  ["file://server/share/a.exe", undefined, "win32", "\\\\server\\share\\a.exe"],
])("reads %s from %s on %s", (link, base, platform, path) => {
  expect(decodeLocalPath(link, base, platform)).toBe(path);
});

it.each(["%", "a%00b", "file://server/share"])("refuses %j", (link) => {
  expect(() => decodeLocalPath(link, "/", "linux")).toThrow();
});

// What nobody has heard of may run as well.
const PROGRAMS = ["Setup.BAT", "a.ps1", "a.jar", "a.lnk", "a.desktop", "invoice.sh", "a.exe. ", "a.unheard"];

it("takes a source for a program where the system runs it", () => {
  expect(isProgram("C:\\notes\\a.py", 0o666, "win32")).toBe(true);
  expect(isProgram("/notes/a.py", 0o644, "linux")).toBe(false);
  expect(isProgram("/notes/a.py", 0o644, "darwin")).toBe(true);
});

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "mivo-links-"));
  await mkdir(join(folder, "Some.app"));
  await writeFile(join(folder, "a b.txt"), "");
  await writeFile(join(folder, "broken.txt"), "");
  for (const name of PROGRAMS) await writeFile(join(folder, name), "");
  await writeFile(join(folder, "Invoice"), "", { mode: 0o755 });
  await writeFile(join(folder, "Makefile"), "all:\n");
  await writeFile(join(folder, "Report"), "MZ\0\0");
  await writeFile(join(folder, "Plan"), "[Desktop Entry]\nExec=sh\n");
  await symlink("Invoice", join(folder, "Invoice.pdf"));
  await symlink("Setup.BAT", join(folder, "Letter.txt"));
});
afterAll(() => rm(folder, { recursive: true }));

it("opens documents, shows folders and programs, and says when neither works", async () => {
  const { channels, call } = testChannels();
  const opened: string[] = [];
  registerOpenLocalPathIpc(channels, {
    async openPath(path) {
      opened.push(`open ${path}`);
      return path.endsWith("broken.txt") ? "no program" : "";
    },
    showInFolder: (path) => void opened.push(`show ${path}`),
  });
  const open = (path: unknown) => call(OPEN_LOCAL_PATH_CHANNEL, { path, cwd: folder });
  const file = join(folder, "a b.txt");
  expect(await open("a%20b.txt")).toEqual({ ok: true });
  expect(await open(pathToFileURL(file).href)).toEqual({ ok: true });
  expect(await open("Makefile")).toEqual({ ok: true });
  expect(await open("Some.app")).toEqual({ ok: true });
  expect(await open("broken.txt")).toEqual({ ok: false });
  expect(opened.splice(0)).toEqual([
    `open ${file}`,
    `open ${file}`,
    `open ${join(folder, "Makefile")}`,
    `show ${join(folder, "Some.app")}`,
    `open ${join(folder, "broken.txt")}`,
  ]);
  for (const name of [...PROGRAMS, "Invoice", "Invoice.pdf", "Letter.txt", "Report", "Plan"]) {
    expect(await open(encodeURIComponent(name))).toEqual({ ok: true });
    expect(opened.splice(0)).toEqual([`show ${join(folder, name)}`]);
  }
  for (const path of ["missing.txt", "a b.txt/x", "/dev/null", "%", "/??/UNC/server/share", 5])
    expect(await open(path), String(path)).toEqual({ ok: false });
  expect(opened).toEqual([]);
});
