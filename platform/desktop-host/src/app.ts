import { mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { AppEvents, AppFolder, HostApp, LoginItem } from "../../../src/main/host";
import { ask, createEmitter, type Emitter } from "./events";
import type { HostOptions } from "./options";
import type { Window } from "./window";

/** The application's life: from its arguments to the order in which it ends. */
export interface App extends HostApp {
  readonly events: Emitter<AppEvents>;
  readonly state: AppState;
  readonly switches: readonly string[];
  isReady(): boolean;
  becomeReady(): void;
  windowClosed(): void;
}

export interface AppState {
  badge: number;
  loginItem: LoginItem;
  protocolClients: readonly string[];
  userModelId: string | null;
}

export interface AppParts {
  readonly options: HostOptions;
  readonly windows: () => readonly Window[];
  readonly lock: (userData: string) => boolean;
  /** Ends Chromium and the process. */
  readonly end: (exitCode: number, relaunch: readonly string[] | null) => void;
}

export function createApp({ options, windows, lock, end }: AppParts): App {
  const events = createEmitter<AppEvents>();
  const { version, name } = readPackage(options.appPath);
  const folders: Record<AppFolder, string> = {
    home: join(options.data, "home"),
    documents: join(options.data, "home", "Documents"),
    appData: join(options.data, "app-data"),
    userData: join(options.data, "app-data", name),
  };
  for (const folder of [folders.documents, folders.appData]) mkdirSync(folder, { recursive: true });

  const state: AppState = {
    badge: 0,
    loginItem: { openAtLogin: false, openedAtLogin: false },
    protocolClients: [],
    userModelId: null,
  };
  const switches: string[] = [];
  const [locale = "en"] = preferredLanguages(process.env);
  let ready = false;
  let announceReady: () => void;
  const whenReady = new Promise<void>((resolve) => {
    announceReady = resolve;
  });
  let quitting = false;
  let ended = false;
  let relaunch: readonly string[] | null = null;

  const requireNotReady = (what: string) => {
    if (ready) throw new Error(`${what} is set before the host is ready`);
  };

  const finish = (exitCode: number) => {
    if (ended) return;
    ended = true;
    events.emit("quit", exitCode);
    end(exitCode, relaunch);
  };

  /** The last step of quitting: every window has closed. */
  const willQuit = () => {
    if (ask((event) => events.emit("will-quit", event))) quitting = false;
    else finish(0);
  };

  const app: App = {
    argv: [process.execPath, options.appPath, ...options.appArguments],
    packaged: false,
    appPath: options.appPath,
    resourcesPath: join(options.appPath, "resources"),
    execPath: process.execPath,
    version,
    events,
    state,
    switches,
    on: events.on,
    isReady: () => ready,
    becomeReady() {
      ready = true;
      announceReady();
    },
    whenReady: () => whenReady,
    quit() {
      if (quitting || ended) return;
      if (ask((event) => events.emit("before-quit", event))) return;
      quitting = true;
      for (const window of windows()) window.close();
      // A window that refused to close keeps the application.
      if (windows().length > 0) quitting = false;
      else willQuit();
    },
    exit: (code = 0) => finish(code),
    relaunch(args) {
      relaunch = args;
    },
    windowClosed() {
      if (quitting || windows().length > 0) return;
      if (events.has("window-all-closed")) events.emit("window-all-closed");
      else app.quit();
    },
    requestSingleInstanceLock: () => lock(folders.userData),
    path: (folder) => folders[folder],
    setUserDataPath(path) {
      requireNotReady("The user-data folder");
      folders.userData = path;
    },
    setUserModelId(id) {
      state.userModelId = id;
    },
    preferredLanguages: () => preferredLanguages(process.env),
    countryCode: () => new Intl.Locale(locale).region ?? "",
    registerProtocolClient(scheme) {
      state.protocolClients = [...new Set([...state.protocolClients, scheme])];
      return true;
    },
    protocolClientName: (scheme) => (state.protocolClients.includes(scheme) ? name : ""),
    loginItem: () => state.loginItem,
    setLoginItem({ openAtLogin }) {
      state.loginItem = { ...state.loginItem, openAtLogin };
    },
    setBadgeCount(count) {
      state.badge = count;
    },
    processMetrics: () => {
      throw new Error("The desktop host does not offer app.processMetrics yet.");
    },
    commandLine: {
      hasSwitch: (wanted) => switches.some((entry) => entry.split("=")[0] === `--${wanted}`),
      appendSwitch(added, value) {
        requireNotReady(`The switch ${added}`);
        switches.push(value === undefined ? `--${added}` : `--${added}=${value}`);
      },
    },
  };
  return app;
}

function readPackage(appPath: string): { readonly version: string; readonly name: string } {
  const { version, productName, name } = JSON.parse(readFileSync(join(appPath, "package.json"), "utf8"));
  return { version: version ?? "0.0.0", name: productName ?? name ?? "app" };
}

/** The languages of the person's environment, as the system's own programs read them. */
export function preferredLanguages(env: NodeJS.ProcessEnv): string[] {
  const named = [...(env.LANGUAGE ?? "").split(":"), env.LC_ALL, env.LC_MESSAGES, env.LANG];
  const tags = named.flatMap((entry) => {
    const tag = entry?.split(/[.@]/)[0]?.replaceAll("_", "-");
    return tag && tag !== "C" && tag !== "POSIX" ? Intl.getCanonicalLocales(tag) : [];
  });
  return tags.length > 0 ? [...new Set(tags)] : [Intl.DateTimeFormat().resolvedOptions().locale];
}
