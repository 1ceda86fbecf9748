import type { HostWindow } from "../host";
import { watchPackageRestart } from "../updates/package-restart";
import { attachWindowBack, pinWindowTitle, showWhenReady } from "../window/controls";
import { reviveCrashedPage } from "../window/crashed-page";
import { writeDevShortcut } from "../window/dev-shortcut";
import { appIdentity, applyAppIdentity, iconDirectory } from "../window/identity";
import { createLastSave } from "../window/last-save";
import { loginItemForStartup } from "../window/login-item";
import { windowOptions } from "../window/options";
import { placeWindow } from "../window/placement";
import { startDesktopShell } from "../window/shell";
import { windowStateFile, windowStateStore } from "../window/window-state";
import { createZoom } from "../window/zoom";
import { APP_START_URL, preloadPath, resourceDirectory } from "./paths";
import type { Startup } from "./start-parts";

interface MainWindowParts {
  /** Whether the person has come through the first run: only then closing the window hides it. */
  readonly isFirstRunDone: () => Promise<boolean>;
  /** For what follows the window from its first moment. */
  readonly onOpen: (window: HostWindow) => void;
}

/** Opens the one window where it was left, gives it its surroundings and loads the page. */
export async function openMainWindow(startup: Startup, parts: MainWindowParts): Promise<void> {
  const { host, platform, build, location, lifetime, windowShown } = startup;
  const { app, preferences } = host;
  const { home, userData } = location;

  const identity = appIdentity(build, iconDirectory(app));
  applyAppIdentity(app, platform, identity, build.windowsStore);
  const appData = app.path("appData");
  const { execPath, appPath, packaged } = app;
  writeDevShortcut(host.shell, { platform, packaged, identity, appData, execPath, appPath });

  const window = host.windows.open(
    windowOptions(preloadPath(appPath), platform, preferences.prefersDarkColors(), identity),
  );
  attachWindowBack(window, platform);
  pinWindowTitle(window);
  reviveCrashedPage(window, host.dialogs);
  parts.onOpen(window);
  lifetime.savePage = createLastSave(window.page, host.channels);

  const zoom = createZoom(window.page);
  const placed = await placeWindow(window, host.screens, windowStateStore(windowStateFile(userData)), zoom);
  lifetime.flushWindowState = placed.flush;

  const loginItem = loginItemForStartup(app, process, home, startup.channel);
  // Started at login, Mivo waits in the tray; everything else goes on as if the window had shown.
  if (loginItem.hidden) window.on("ready-to-show", windowShown.tell);
  else showWhenReady(window, placed.maximize, windowShown.tell);

  startDesktopShell({
    host,
    platform,
    window,
    zoom,
    scrolling: platform === "darwin" ? preferences : undefined,
    resourceFolder: resourceDirectory(appPath),
    maximizeOnFirstOpen: loginItem.hidden && placed.maximize,
    isFirstRunDone: parts.isFirstRunDone,
    setLoginItem: loginItem.apply,
  });
  await loadStartPage(startup, window);
}

async function loadStartPage({ host, platform, links }: Startup, window: HostWindow): Promise<void> {
  void watchPackageRestart({ platform, app: host.app, window, dialogs: host.dialogs });
  await window.page.load(links.startUrl(APP_START_URL));
}
