import { expect, it } from "vitest";
import type { Shortcut } from "../host";
import { writeDevShortcut } from "./dev-shortcut";

it("gives a run from the sources its Start-menu entry, on Windows only", () => {
  const written: [string, Shortcut][] = [];
  const shell = { writeShortcut: (path: string, shortcut: Shortcut) => written.push([path, shortcut]) > 0 };
  const run = {
    platform: "win32",
    packaged: false,
    identity: {
      title: "Mivo (dev)",
      appUserModelId: "x.dev",
      iconFile: (platform: string) => `${platform}.ico`,
    },
    appData: "C:\\Users\\a\\AppData\\Roaming",
    execPath: "C:\\host\\host.exe",
    appPath: "C:\\my mivo",
  } as const;
  expect([
    writeDevShortcut(shell, { ...run, platform: "linux" }),
    writeDevShortcut(shell, { ...run, packaged: true }),
    writeDevShortcut(shell, run),
  ]).toEqual([false, false, true]);
  expect(written).toEqual([
    [
      "C:\\Users\\a\\AppData\\Roaming\\Microsoft\\Windows\\Start Menu\\Programs\\host.lnk",
      {
        target: "C:\\host\\host.exe",
        args: '"C:\\my mivo"',
        description: "Mivo (dev)",
        icon: "win32.ico",
        iconIndex: 0,
        userModelId: "x.dev",
      },
    ],
  ]);
});
