import { expect, it } from "vitest";
import { isUnsafeWindowsPath } from "./local-path";

it.each([
  [String.raw`\\?\UNC\server\share`, "linux", true],
  [String.raw`\??\UNC`, "linux", true],
  ["/??/C:/data", "linux", true],
  [String.raw`\\.\PhysicalDrive0`, "darwin", true],
  [String.raw`\\?\C:\data\..\secret`, "win32", true],
  [String.raw`\\?\C:\data\.. .`, "win32", true],
  [String.raw`\\?\C:\data\..hidden`, "win32", false],
  [String.raw`\\?\C:\data`, "win32", false],
  [String.raw`C:\data\..\other`, "win32", false],
  [String.raw`\\server\share`, "win32", true],
  ["//server/share", "win32", true],
  ["//server/share", "linux", false],
  ["/home/ada", "linux", false],
])("tells whether %s on %s is unsafe: %s", (path, platform, unsafe) => {
  expect(isUnsafeWindowsPath(path, platform)).toBe(unsafe);
});
