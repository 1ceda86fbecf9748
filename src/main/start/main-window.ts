import type { HostWindow } from "../host";
import { recordPageConsole } from "../telemetry/report/app-log";
import { watchPackageRestart } from "../updates/package-restart";
import { createSchemeHandler, MIVO_SCHEME, webSource } from "../window/app-scheme";
import { attachWindowBack, pinWindowTitle, showWhenReady } from "../window/controls";
import { reviveCrashedPage } from "../window/crashed-page";
import { writeDevShortcut } from "../window/dev-shortcut";
import { appIdentity, applyAppIdentity, iconDirectory } from "../window/identity";
import { mayLoseWords, serveKeptDrafts } from "../window/kept-drafts";
import { createLastSave } from "../window/last-save";
import { loginItemForStartup } from "../window/login-item";
import { windowOptions } from "../window/options";
import { denyAllPermissions } from "../window/permissions";
import { placeWindow } from "../window/placement";
import { startDesktopShell } from "../window/shell";
import { windowStateFile, windowStateStore } from "../window/window-state";
import { createZoom } from "../window/zoom";
import { readWebBuildId, registerBuildStatusIpc } from "./build-status";
import { APP_START_URL, preloadPath, resourceDirectory } from "./paths";
import type { Startup } from "./start-parts";

/**
 * Opens the one window where it was left, gives it its surroundings and has the page load; nothing when this start has come
 * to its end. `isFirstRunDone`: whether the person has come through the first run. Only then closing the window hides it.
 */
export async function openMainWindow(
  startup: Startup,
  isFirstRunDone: () => Promise<boolean>,
): Promise<HostWindow | undefined> {
  const { host, platform, build, location, lifetime, windowShown, diagnostics } = startup;
  const { app, preferences } = host;
  const { home, userData } = location;

  if (!(await startup.storage) || !(await startup.services)) return undefined;
  denyAllPermissions(host.permissions);
  servePage(startup);
  await app.whenReady();
  if (startup.quit.isQuitting()) return undefined;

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
  recordPageConsole(window.page, (line) => diagnostics.sources.record(line, true));
  lifetime.savePage = createLastSave(window.page, host.channels);
  lifetime.mayLoseWords = () => mayLoseWords(window, host.dialogs);
  serveKeptDrafts(host.channels, userData, lifetime.mayLoseWords);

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
    isQuitting: startup.quitAfterStop.isUnderWay,
    isFirstRunDone,
    setLoginItem: loginItem.apply,
    onPersonLeft: startup.personLeft.subscribe,
  });
  void loadStartPage(startup, window);
  return window;
}

/** The page's files come from the build, or in development from a server. */
function servePage({ host, build, buildId, documentSent }: Startup): void {
  const { app, channels, network, scheme } = host;
  const source = webSource(app.argv, app.appPath, build.packaged);
  const serve = createSchemeHandler(source, network.fetch);
  scheme.handle(MIVO_SCHEME.scheme, (request) => {
    // The document names all other files.
    if (request.url !== APP_START_URL) documentSent.tell();
    return serve(request);
  });
  const fetchText = async (url: string) => (await network.fetch(url)).text();
  registerBuildStatusIpc(channels, buildId, () => readWebBuildId(source, fetchText));
}

async function loadStartPage(startup: Startup, window: HostWindow): Promise<void> {
  const { host, platform, links, documentSent } = startup;
  void watchPackageRestart({ platform, app: host.app, window, dialogs: host.dialogs });
  await window.page.load(links.startUrl(APP_START_URL)).finally(documentSent.tell);
}
