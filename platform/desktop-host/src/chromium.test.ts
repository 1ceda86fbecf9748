import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, expect, it } from "vitest";
import { findBrowsers, findChromium, profileFolder } from "./chromium";

const home = mkdtempSync(join(tmpdir(), "chromium-"));
afterAll(() => rmSync(home, { recursive: true, force: true }));

function install(name: string, text = ""): string {
  const path = join(home, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text, { mode: 0o755 });
  return path;
}

it.each([
  ["darwin", "Applications/Google Chrome.app/Contents/MacOS/Google Chrome"],
  ["win32", "Local/Google/Chrome/Application/chrome.exe"],
] as const)("finds a browser that on %s is installed for one person and on no path", (platform, program) => {
  const env = { PATH: "", LOCALAPPDATA: join(home, "Local") };
  const path = install(program);
  expect(findChromium(env, platform, home)).toBe(path);
});

it.skipIf(process.platform === "win32")(
  "takes one from the snap store last, which keeps its profile where it may write",
  () => {
    const snap = install("bin/chromium-browser", '#!/bin/sh\nexec /snap/bin/chromium "$@"\n');
    const chrome = install("bin/google-chrome-stable");
    symlinkSync(chrome, join(home, "bin/google-chrome"));
    const programs = findBrowsers({ PATH: join(home, "bin") }, "darwin", "/nowhere");
    expect(programs).toEqual([join(home, "bin/google-chrome"), snap]);
    const folders = programs.map((program) => profileFolder(program, "/home/ana/.config/Mivo", "/home/ana"));
    expect(folders).toEqual([
      "/home/ana/.config/Mivo",
      "/home/ana/snap/chromium/common/mivo/home/ana/.config/Mivo",
    ]);
  },
);
