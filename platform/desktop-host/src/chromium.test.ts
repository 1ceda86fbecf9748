import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, expect, it } from "vitest";
import { findChromium } from "./chromium";

const home = mkdtempSync(join(tmpdir(), "chromium-"));
afterAll(() => rmSync(home, { recursive: true, force: true }));

it.each([
  ["darwin", "Applications/Google Chrome.app/Contents/MacOS/Google Chrome"],
  ["win32", "Local/Google/Chrome/Application/chrome.exe"],
] as const)("finds a browser that on %s is installed for one person and on no path", (platform, program) => {
  const env = { PATH: "", LOCALAPPDATA: join(home, "Local") };
  const path = join(home, program);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, "", { mode: 0o755 });
  expect(findChromium(env, platform, home)).toBe(path);
});
