import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { START_AT_LOGIN_FLAG } from "../app/arguments";
import { APP_IDENTITIES } from "../app/release-channel";
import { installAppImageDesktop } from "./desktop-entry";
import { loginItemForStartup } from "./login-item";

let home = "";
beforeAll(async () => {
  home = await mkdtemp(join(tmpdir(), "mivo-home-"));
});
afterAll(() => rm(home, { recursive: true }));

function start(
  platform: NodeJS.Platform,
  { packaged = true, argv = [] as string[], openedAtLogin = false, env = {} } = {},
) {
  const items: unknown[] = [];
  const app = {
    packaged,
    argv: ["mivo", ...argv],
    execPath: "/opt/Mivo/mivo",
    loginItem: () => ({ openAtLogin: false, openedAtLogin }),
    setLoginItem: (item: unknown) => void items.push(item),
  };
  return { ...loginItemForStartup(app, { platform, env }, home, APP_IDENTITIES.beta), items };
}

it.each([
  ["linux", { argv: [START_AT_LOGIN_FLAG] }, true],
  ["win32", { argv: [START_AT_LOGIN_FLAG] }, true],
  ["darwin", { argv: [START_AT_LOGIN_FLAG] }, false],
  ["darwin", { openedAtLogin: true }, true],
  ["linux", { argv: [START_AT_LOGIN_FLAG], packaged: false }, false],
] as const)("on %s with %j the start is hidden: %s", (platform, options, hidden) => {
  expect(start(platform, { ...options, argv: [...("argv" in options ? options.argv : [])] }).hidden).toBe(
    hidden,
  );
});

it("asks the system to start the app at login", async () => {
  const windows = start("win32");
  await windows.apply(true);
  expect(windows.items).toEqual([{ openAtLogin: true, args: [START_AT_LOGIN_FLAG] }]);
  const source = start("win32", { packaged: false });
  await source.apply(true);
  expect(source.items).toEqual([]);
});

it("keeps an autostart entry on Linux, the last wish last", async () => {
  const { apply } = start("linux", { env: { APPIMAGE: "/home/me/my $apps/100%.AppImage" } });
  const file = join(home, ".config/autostart/mivo-beta.desktop");
  await Promise.all([apply(true), apply(false), apply(true)]);
  expect(await readFile(file, "utf8")).toBe(
    `[Desktop Entry]\nType=Application\nName=Mivo Beta\nExec="/home/me/my \\\\$apps/100%%.AppImage" ${START_AT_LOGIN_FLAG}\nTerminal=false\n`,
  );
  await apply(false);
  expect(await readdir(join(home, ".config/autostart"))).toEqual([]);
  const full = start("linux", { env: { XDG_CONFIG_HOME: "/dev/null" } });
  await expect(full.apply(true)).rejects.toThrow("ENOTDIR");
});

it("installs an AppImage's entry and icon, and registers its scheme", async () => {
  const icon = join(home, "icon.png");
  await writeFile(icon, "a picture");
  const runs: unknown[] = [];
  const install = (APPIMAGE: string) =>
    installAppImageDesktop(
      {
        platform: "linux",
        packaged: true,
        primary: true,
        env: { APPIMAGE, XDG_DATA_HOME: "not/absolute" },
        home,
        channel: APP_IDENTITIES.stable,
        icon,
      },
      async (...run) => {
        runs.push(run.slice(0, 2));
        return { status: "exited", code: 0, stdout: "", stderr: "" };
      },
    );
  expect(await install("/apps/A=B.AppImage")).toBe(false);
  expect(await install("/apps/Mivo.AppImage")).toBe(true);
  expect(await readFile(join(home, ".local/share/icons/hicolor/512x512/apps/mivo.png"), "utf8")).toBe(
    "a picture",
  );
  expect((await readFile(join(home, ".local/share/applications/mivo.desktop"), "utf8")).split("\n")).toEqual([
    "[Desktop Entry]",
    "Type=Application",
    "Name=Mivo",
    'Exec="/apps/Mivo.AppImage" %U',
    "Icon=mivo",
    "Terminal=false",
    "StartupWMClass=mivo",
    "MimeType=x-scheme-handler/mivo;",
    "Categories=Utility;",
    "",
  ]);
  expect(runs).toEqual([["xdg-mime", ["default", "mivo.desktop", "x-scheme-handler/mivo"]]]);
});
