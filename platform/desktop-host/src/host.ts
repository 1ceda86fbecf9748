import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { DesktopHost, HostWindows } from "../../../src/main/host";
import { createAddresses } from "./addresses";
import { createApp } from "./app";
import { type Browser, openBrowser } from "./browser";
import { createChannels } from "./channels";
import { type ControlServer, serveControl } from "./control-server";
import { createNetwork } from "./network";
import { notYet } from "./not-yet";
import type { HostOptions } from "./options";
import { createPage } from "./page";
import { createScheme } from "./scheme";
import { createWindow, type Window } from "./window";

export interface Host {
  readonly desktop: DesktopHost;
  /** Starts Chromium; the host is ready when it has completed. */
  launch(): Promise<void>;
  devtools(): Promise<string>;
  /** A picture of the first window, as soon as there is something to see in it. */
  paintedPage(): Promise<Buffer>;
}

export async function createHost(options: HostOptions, program: string): Promise<Host> {
  const schemes = new Set<string>();
  const addresses = createAddresses(schemes);
  const channels = createChannels();
  const scheme = createScheme(schemes, addresses, () => app.isReady());
  const open: Window[] = [];
  let browser: Browser | null = null;
  let control: ControlServer | null = null;
  let starting: Promise<Browser> | null = null;

  const app = createApp({
    options,
    windows: () => [...open],
    lock: () => true,
    end: async (exitCode) => {
      control?.close();
      await starting?.then((started) => started.close()).catch(() => {});
      process.exit(exitCode);
    },
  });

  const windows: HostWindows = {
    all: () => [...open],
    focused: () => open.find((window) => window.isFocused()) ?? null,
    open(windowOptions) {
      if (!browser) throw new Error("Windows open only once the host is ready");
      if (open.length > 0) throw new Error("The desktop host does not offer a second window yet.");
      const { targetId, session, surface, bounds } = browser;
      const page = createPage(targetId, session, {
        id: 1,
        connection: browser.connection,
        addresses,
        channels,
        scheme,
        bridgeScript: windowOptions.bridgeScript,
        pageArguments: windowOptions.pageArguments,
        toImage: () => notYet("images"),
        onSignal: (signal) => window.notice(signal),
      });
      const { width = bounds.width, height = bounds.height } = windowOptions;
      const window = createWindow(1, page, surface, bounds, windowOptions);
      window.setBounds({ ...bounds, width, height });
      open.push(window);
      window.on("closed", () => {
        open.splice(open.indexOf(window), 1);
        app.windowClosed();
      });
      page.painted.then(() => {
        if (!window.isDestroyed()) window.events.emit("ready-to-show");
      });
      app.events.emit("page-created", page);
      return window;
    },
  };

  if (options.control)
    control = await serveControl(options.control, {
      state: async () => ({
        devtools: options.devtoolsPort === null || !browser ? null : await browser.devtools,
        windows: open.map(describeWindow),
        badge: app.state.badge,
      }),
      "request-as": ({ frame: url, channel, payload }) => {
        for (const { page } of open) {
          const frame = page.frames().find((candidate) => candidate.url === url);
          if (frame) return page.requestAs(frame, channel, payload);
        }
        throw new Error(`No frame shows ${url}`);
      },
      screenshot: async () => {
        const [window] = open;
        if (!window) throw new Error("No window is open");
        return (await window.page.screenshot()).toString("base64");
      },
      quit: () => {
        // Once the answer is on its way.
        setImmediate(app.quit);
        return null;
      },
    });

  return {
    desktop: {
      app,
      windows,
      channels,
      scheme,
      network: createNetwork(),
      permissions: notYet("permissions"),
      menus: notYet("menus"),
      trays: notYet("trays"),
      notifications: notYet("notifications"),
      dialogs: notYet("dialogs"),
      images: notYet("images"),
      shell: notYet("shell"),
      clipboard: notYet("clipboard"),
      screens: notYet("screens"),
      power: notYet("power"),
      preferences: notYet("preferences"),
      safeStorage: notYet("safeStorage"),
      crashReporter: notYet("crashReporter"),
      updater: notYet("updater"),
      processes: notYet("processes"),
    },
    async launch() {
      const profile = join(app.path("userData"), "browser");
      mkdirSync(profile, { recursive: true });
      starting = openBrowser({
        program,
        profile,
        headless: options.headless,
        devtoolsPort: options.devtoolsPort,
        switches: app.switches,
        firstPage: `data:text/html,<meta name="color-scheme" content="light dark"><title>Mivo</title>`,
      });
      browser = await starting;
      // Closed by the person, or Chromium has ended: the window is gone either way.
      browser.closed.then(() => {
        for (const window of [...open]) window.end();
      });
      browser.exited.then(() => app.quit());
      app.becomeReady();
    },
    devtools: async () => (await starting)?.devtools ?? "",
    async paintedPage() {
      const window = open[0] ?? (await new Promise<Window>(() => {}));
      await window.page.painted;
      return window.page.screenshot();
    },
  };
}

function describeWindow(window: Window) {
  return {
    id: window.id,
    title: window.title(),
    bounds: window.bounds(),
    visible: window.isVisible(),
    focused: window.isFocused(),
    minimized: window.isMinimized(),
    maximized: window.isMaximized(),
    fullScreen: window.isFullScreen(),
    frames: window.page
      .frames()
      .toSorted((a, b) => Number(a.parent !== null) - Number(b.parent !== null))
      .map(({ url }) => url),
  };
}
