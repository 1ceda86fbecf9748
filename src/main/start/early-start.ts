import { getActiveResourcesInfo } from "node:process";
import { readSystemFormats } from "../app/locale";
import { createSignal } from "../app/signal";
import type { DesktopHost } from "../host";
import { writeLogLine } from "../process/log";
import { createProcessRunner } from "../process/runner";
import { ownStartTime } from "../process/start-time";
import { applyDevRelayOrExit } from "../runtime/dev-relay";
import { type DesktopLocation, locatedRuntimeEnvironment } from "../runtime/environment";
import { runningMivo } from "../runtime/locate";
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
import { createQuitState, installQuit, type QuitState } from "./quit";
import { resolveServiceUrls, startStop } from "./services";
import { createLifetime, type Lifetime } from "./start-parts";

/** Sets up what watches over the whole run, has the Runtime's store made ready, and goes on with all the rest. */
export function setUp({ host, build, channel, links, locator, headStart, startedAt }: EarlyStart): void {
  const { app } = host;
  const { platform, env } = process;
  const userData = app.path("userData");
  const home = app.path("home");

  const formats = readSystemFormats(() => Intl.DateTimeFormat().resolvedOptions(), app.preferredLanguages);
  const telemetryPolicy = createRuntimeTelemetryPolicy(userData, env);
  const location: DesktopLocation = {
    home,
    userData,
    packaged: app.packaged,
    env,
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
  const setRelay = async () => {
    const services = resolveServiceUrls(app.argv, build.packaged);
    if (!primary || !services.ok) return false;
    const tool = { location, services: services.urls, command: runningMivo(locator), run };
    return applyDevRelayOrExit(tool, startStop(app));
  };
  // Side by side with the store: a run from the sources keeps its services, whatever becomes of that.
  const relay = setRelay();
  // Without the tool, the store's preparation ends this start.
  relay.catch(() => {});

  const startup = {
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
    relay,
    viewFrames,
    lifetime,
    quit,
    quitAfterStop,
    windowShown: createSignal(),
  };
  void import("./continue-after-ready").then(({ continueAfterReady }) => continueAfterReady(startup));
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
