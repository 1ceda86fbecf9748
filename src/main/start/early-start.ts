import { getActiveResourcesInfo } from "node:process";
import { createSignal } from "@mivo/shared/stores/signal";
import { awaitHandlers } from "../app/awaited-channels";
import { readSystemFormats } from "../app/locale";
import { createOnce } from "../app/once";
import type { DesktopHost } from "../host";
import { writeLogLine } from "../process/log";
import { createProcessRunner } from "../process/runner";
import { ownStartTime } from "../process/start-time";
import { type DesktopLocation, locatedRuntimeEnvironment } from "../runtime/environment";
import { createRuntimeTelemetryPolicy } from "../runtime/telemetry-policy";
import { startDesktopStorage } from "../storage/prepare";
import { quitWhenAllWindowsClose } from "../window/close-guard";
import { installAppImageDesktop } from "../window/desktop-entry";
import { appIdentity, iconDirectory } from "../window/identity";
import { guardNavigation } from "../window/navigation";
import { installedTrayCount } from "../window/tray";
import { createViewFrameRegistry, type ViewFrameRegistry } from "../window/view-frames";
import { readOwnBuildId } from "./build-status";
import { startDiagnostics } from "./diagnostics";
import type { EarlyStart } from "./index";
import { openMainWindow } from "./main-window";
import { createQuitState, installQuit, type QuitState } from "./quit";
import { serviceUrlsOrExit, startStop } from "./services";
import { createLifetime, type Lifetime, type Startup } from "./start-parts";

/**
 * Sets up what watches over the whole run, has the Runtime's store made ready, and opens the window. While Chromium loads
 * the page, all the rest comes up.
 */
export function setUp(early: EarlyStart): void {
  const { build, channel, links, locator, headStart, startedAt } = early;
  const { channels, complete } = awaitHandlers(early.host.channels);
  const host = { ...early.host, channels };
  const { app } = host;
  const { platform, env } = process;
  const { userData } = early.location;
  const home = app.path("home");

  const formats = readSystemFormats(() => Intl.DateTimeFormat().resolvedOptions(), app.preferredLanguages);
  const telemetryPolicy = createRuntimeTelemetryPolicy(userData, env);
  const location: DesktopLocation = {
    ...early.location,
    home,
    runtimeTelemetryOff: telemetryPolicy.off,
  };
  const buildId = readOwnBuildId(app.appPath);
  const run = headStart(createProcessRunner(locatedRuntimeEnvironment(location, locator)));
  const diagnostics = startDiagnostics({ host, build, buildId, channel, formats, location, locator, run });
  // The page is going to want it. Asked now, it takes no process of its own.
  void diagnostics.sources.runtimeVersion();
  const { telemetry } = diagnostics;
  if (formats.diagnostic) writeLogLine(formats.diagnostic);

  const lifetime = createLifetime();
  const quit = createQuitState();
  const quitAfterStop = installQuit({
    app,
    savePage: () => lifetime.savePage(),
    mayLoseWords: () => lifetime.mayLoseWords(),
    lastSteps: [
      () => telemetry.endSession("exited"),
      () => telemetry.endUsage(),
      () => lifetime.flushWindowState(),
    ],
    diagnostics: {
      log: writeLogLine,
      resources: getActiveResourcesInfo,
      windows: () => host.windows.all().length,
      tray: installedTrayCount,
      report: telemetry.quitBound,
    },
    stop: () => stopDesktop(quit, lifetime),
    resume: () => lifetime.resume(),
  });
  app.on("will-quit", quit.confirm);

  void installAppImageDesktop({
    platform,
    packaged: app.packaged,
    primary: links.primary,
    env,
    home,
    channel,
    icon: appIdentity(build, iconDirectory(app)).iconFile("linux"),
  });
  const viewFrames = installNavigationHooks(host, quitWhenAllWindowsClose);
  void ownStartTime();

  const { primary } = links;
  const { isQuitting } = quit;
  const storage = startDesktopStorage({
    app,
    dialogs: host.dialogs,
    build,
    location,
    locator,
    run,
    primary,
    isQuitting,
    startedAt,
  });
  const services = primary ? serviceUrlsOrExit(early.services, startStop(app)) : undefined;

  const startup: Startup = {
    host,
    platform,
    build,
    buildId,
    channel,
    formats,
    locator,
    headStart,
    diagnostics,
    location,
    telemetryPolicy,
    links,
    storage,
    services,
    viewFrames,
    lifetime,
    quit,
    quitAfterStop,
    documentSent: createOnce(),
    windowShown: createOnce(),
    personLeft: createSignal(),
  };
  const window = openMainWindow(startup, async () => (await records)?.isFirstRunDone() ?? false);
  // Sooner, it would only take the processor from Chromium, and hold up what that asks for.
  const records = window.then(async (opened) => {
    if (!opened) return undefined;
    await startup.documentSent.happened;
    const { continueAfterReady } = await import("./continue-after-ready");
    return continueAfterReady(startup, opened);
  });
  void records.then(complete);
}

/** Stops what runs beside the main process. */
async function stopDesktop(quit: QuitState, lifetime: Lifetime): Promise<void> {
  quit.begin();
  await Promise.all([lifetime.stopAudio(), lifetime.stopAfterRuntime(() => lifetime.stopRuntime())]);
}

/** Every page stays on the app's own, whoever opened it. */
function installNavigationHooks(
  { app, shell }: Pick<DesktopHost, "app" | "shell">,
  closeQuits: () => boolean,
): ViewFrameRegistry {
  const registry = createViewFrameRegistry();
  app.on("window-all-closed", () => {
    if (closeQuits()) app.quit();
  });
  app.on("page-created", (page) => guardNavigation(page, shell.openExternal, registry));
  return registry;
}
