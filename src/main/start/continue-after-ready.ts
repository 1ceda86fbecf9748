import { rememberSentrySecret } from "@mivo/shared/redaction/credential-policy";
import type { AccountRecords } from "../account/roots-database";
import { publishSystemLocale } from "../app/locale";
import { startDesktopComputerUse } from "../computer-use/host";
import { clipboardReader } from "../connectors/clipboard";
import { registerCredentialsIpc } from "../connectors/credentials";
import { registerLiveEngineIpc } from "../engines/live";
import { createCodeTerminal, registerCodeTerminalIpc } from "../files/code-terminal";
import { registerOpenLocalPathIpc } from "../files/local-path";
import type { HostWindow } from "../host";
import { createProcessRunner } from "../process/runner";
import { locatedRuntimeEnvironment } from "../runtime/environment";
import { locateCuaDriver, resourceFolder, runningMivo } from "../runtime/locate";
import { runtimeDirectory } from "../runtime/paths";
import { watchDesktopPresence } from "../runtime/presence";
import { processRunnerWithProxy } from "../runtime/system-proxy";
import { registerHealthIpc } from "../telemetry/channels";
import { createEngineObservations, createSnapshotSource } from "../telemetry/usage/snapshot";
import { registerUpdateIpc } from "../updates/channels";
import { registerViewFrameIpc } from "../window/view-frames";
import { openAccountRecords } from "./account-side";
import { startDesktopAudio } from "./desktop-audio";
import { adapterPackages, installDirectory } from "./paths";
import { connectToRuntime } from "./runtime-connection";
import { openRuntimeSide } from "./runtime-side";
import type { Startup } from "./start-parts";
import { followUpdates, openUpdater } from "./updates";

/** Brings up all the rest in this order, while the page loads. Gives the person's records, unless Mivo quits meanwhile. */
export async function continueAfterReady(
  startup: Startup,
  window: HostWindow,
): Promise<AccountRecords | undefined> {
  const { host, build, location, locator, quit, diagnostics, telemetryPolicy } = startup;
  const { telemetry } = diagnostics;
  const { app, channels } = host;

  const { services } = startup;
  if (!services || quit.isQuitting()) return undefined;

  registerViewFrameIpc(channels, startup.viewFrames);
  const audio = startDesktopAudio({
    host,
    platform: startup.platform,
    userData: location.userData,
    version: build.version,
    resourceFolder: resourceFolder(locator),
    isQuitting: quit.isQuitting,
  });
  startup.lifetime.stopAudio = audio.stop;
  registerHealthIpc(channels, diagnostics.health);

  const command = runningMivo(locator);
  const environment = locatedRuntimeEnvironment(location, locator);
  const createRunner = (env: NodeJS.ProcessEnv) => startup.headStart(createProcessRunner(env));
  const run = processRunnerWithProxy(environment, createRunner, audio.phoneCallHost);
  registerCodeTerminalIpc(channels, createCodeTerminal(run));
  registerOpenLocalPathIpc(channels, host.shell);
  const screen = startDesktopComputerUse({
    host,
    platform: startup.platform,
    lifetime: startup.lifetime,
    driverPath: locateCuaDriver(locator),
    resourceFolder: resourceFolder(locator),
    hostBundleId: startup.channel.appId,
    runtimeDirectory: runtimeDirectory(location),
  });
  const { runtime, vault } = await openRuntimeSide(startup, command, run);
  const updater = openUpdater(startup);
  registerUpdateIpc(channels, updater);
  if (quit.isQuitting()) return undefined;

  const tool = { command, environment, run };
  const computerUse = await screen;
  const { connection, records, harnesses } = connectToRuntime(
    startup,
    tool,
    runtime,
    services,
    computerUse,
    (change) => updater?.checkAfterResume(change === "resume", change === "poll"),
  );
  if (updater) followUpdates(updater, host);
  const recheckTelemetry = runtime.reconnectForTelemetry(connection);
  const presence = watchDesktopPresence(connection.current);
  publishSystemLocale(records, startup.formats.locale);

  audio.bindPhoneRuntime({ tools: records.tools, connection: connection.current });

  const database = await openAccountRecords(startup, {
    runtime: records,
    services,
    vault,
    onAccount(confirmed) {
      const account = confirmed?.account ?? null;
      if (telemetryPolicy.update(account, confirmed?.telemetry)) void recheckTelemetry();
      telemetry.setAccount(confirmed);
      presence.select(account);
      audio.enable(account?.features?.brainstorm === true, account);
    },
  });
  registerCredentialsIpc(channels, {
    database,
    tools: records.tools,
    command,
    run,
    rememberSecret: rememberSentrySecret,
    readClipboard: clipboardReader(host),
  });

  const engineObservations = createEngineObservations(harnesses);
  telemetry.setSnapshotSource(createSnapshotSource(database, engineObservations));
  registerLiveEngineIpc(channels, {
    network: host.network,
    openExternal: host.shell.openExternal,
    version: build.version,
    installDirectory: installDirectory(location),
    runtimeDirectory: runtimeDirectory(location),
    adapterPackages: adapterPackages(app.appPath),
    tool,
    harnesses,
    observe: engineObservations.observe,
  });

  presence.watch(window, host.power);
  window.on("focus", computerUse.retry);
  return database;
}
