import { spawn } from "node:child_process";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { DesktopHost } from "../../../src/main/host";
import { createAddresses } from "./addresses";
import { createApp } from "./app";
import { type Browser, openBrowser } from "./browser";
import { createChannels } from "./channels";
import { TargetGoneError } from "./connection";
import { createControlHandlers } from "./control-handlers";
import { type ControlServer, serveControl } from "./control-server";
import { createDesk } from "./desk";
import { createDialogs } from "./dialogs";
import { type Extension, loadExtension } from "./extension";
import type { ExtensionEvent } from "./extension-messages";
import { createImages } from "./images";
import { createMenuRoles } from "./menu-roles";
import { createMenus } from "./menus";
import { createNetwork } from "./network";
import { notYet } from "./not-yet";
import { createNotifications } from "./notifications";
import type { HostOptions } from "./options";
import { createPermissions } from "./permissions";
import { createSafeStorage } from "./safe-storage";
import { createScheme } from "./scheme";
import { createScreens } from "./screens";
import { createClipboard, createPower, createPreferences, createShell, hasNetwork } from "./system";
import { createTrays } from "./trays";
import { createWindows } from "./windows";

export interface Host {
  readonly desktop: DesktopHost;
  /** Starts Chromium; the host is ready when it has completed. */
  launch(): Promise<void>;
  /** Address of the browser's developer tools, or null when they are off. */
  devtools(): Promise<string | null>;
  /** A picture of the first window, as soon as there is something to see in it. */
  paintedPage(): Promise<Buffer>;
}

/** Puts the host's parts together. None of them knows of Chromium's start: that comes last. */
export async function createHost(options: HostOptions, program: string): Promise<Host> {
  const hasDisplay = !options.headless;
  const desk = createDesk({
    windows: [],
    menu: [],
    trays: [],
    notifications: [],
    dialogs: [],
    opened: [],
    clipboard: "",
    badge: 0,
    openAtLogin: false,
    protocolClients: [],
  });
  let browser: Browser | null = null;
  let starting: Promise<Browser> | null = null;
  let control: ControlServer | null = null;
  let online: boolean | null = null;

  const app = createApp({
    options,
    desk,
    windows: () => windows.all(),
    async end(exitCode, relaunch) {
      control?.close();
      await starting?.then((started) => started.close()).catch(() => {});
      if (relaunch) startAgain([...options.given, ...relaunch]);
      process.exit(exitCode);
    },
  });

  let announceExtension: (extension: Extension) => void;
  const extension = new Promise<Extension>((resolve) => {
    announceExtension = resolve;
  });
  const callExtension = (async (name, ...args) => (await extension).call(name, ...args)) as Extension["call"];

  const schemes = new Set<string>();
  const addresses = createAddresses(schemes);
  const channels = createChannels();
  const scheme = createScheme(schemes, addresses, app.isReady);
  const permissions = createPermissions();
  const images = createImages((...args) => callExtension("encodeImage", ...args));
  const menus = createMenus(
    desk,
    (role) => createMenuRoles(app, windows)(role),
    () => {
      for (const { page } of windows.all()) page.setAccelerators(menus.accelerators());
    },
  );
  const windows = createWindows({
    app,
    desk,
    addresses,
    channels,
    scheme,
    permissions,
    menus,
    callExtension,
    browser: () => browser,
    toImage: images.fromPng,
  });
  const trays = createTrays(desk);
  const dialogs = createDialogs(desk);
  const power = createPower();
  const notifications = createNotifications(desk, {
    async showNotification(...args) {
      if (hasDisplay) await callExtension("showNotification", ...args);
    },
    async closeNotification(id) {
      if (hasDisplay) await callExtension("closeNotification", id);
    },
  });

  const devtools = async () => {
    await app.whenReady();
    return options.devtoolsPort === null || !browser ? null : browser.devtools;
  };

  /** What the person does to Chromium's own parts. Without a display there is no person. */
  const follow = ([event, detail]: ExtensionEvent) => {
    for (const window of windows.all()) {
      if (event === "placed") window.placed();
      if (event === "focused" && hasDisplay) window.focused(detail);
      if (event === "zoomed") window.page.events.emit("zoom-gesture", detail);
    }
    if (event === "presence" && hasDisplay) power.notice(detail);
    if (event === "notification-clicked") notifications.end("click", Number(detail));
    if (event === "notification-closed") notifications.end("close", Number(detail));
  };

  if (options.control) {
    const parts = { app, desk, windows, menus, trays, notifications, dialogs, power, devtools };
    const setOnline = (next: boolean) => {
      online = next;
    };
    control = await serveControl(options.control, createControlHandlers({ ...parts, setOnline }), desk);
  }

  return {
    desktop: {
      app,
      windows,
      channels,
      scheme,
      permissions,
      network: createNetwork(() => online ?? hasNetwork()),
      menus,
      trays,
      notifications,
      dialogs,
      images,
      shell: createShell(desk, hasDisplay),
      clipboard: createClipboard(desk, hasDisplay),
      screens: createScreens(() => browser?.displays ?? []),
      power,
      preferences: createPreferences(() => browser?.prefersDarkColors ?? false),
      safeStorage: createSafeStorage(join(options.data, "host", "key")),
      crashReporter: notYet("crashReporter"),
      updater: notYet("updater"),
      processes: notYet("processes"),
    },
    async launch() {
      if (app.hasEnded()) return;
      const profile = join(app.path("userData"), "browser");
      mkdirSync(profile, { recursive: true });
      starting = openBrowser({
        program,
        profile,
        headless: options.headless,
        devtoolsPort: options.devtoolsPort,
        switches: [
          // The addresses of the application's own schemes never leave the computer.
          `--host-resolver-rules=${scheme.hosts().map((end) => `MAP *${end} ~NOTFOUND`)}`,
          ...app.switches,
        ],
        firstPage: `data:text/html,<meta name="color-scheme" content="light dark"><title>Mivo</title>`,
      });
      browser = await starting;
      const { connection, closed, exited, extensionWorker } = browser;
      // Closed by the person, or Chromium has ended: the window is gone either way.
      closed.then(() => {
        for (const window of windows.all()) window.end();
      });
      exited.then(app.quit);
      loadExtension(connection, profile, scheme.hosts(), extensionWorker, follow).then(
        announceExtension,
        (error) => {
          if (!(error instanceof TargetGoneError))
            console.error(`Zoom and notifications will not work: ${error.message}`);
        },
      );
      app.becomeReady();
    },
    devtools,
    async paintedPage() {
      const { page } = await windows.first;
      await page.painted;
      return page.screenshot();
    },
  };
}

function startAgain(args: readonly string[]): void {
  const [, host = ""] = process.argv;
  spawn(process.execPath, [host, ...args], { detached: true, stdio: "inherit" }).unref();
}
