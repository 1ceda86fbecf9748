import { createLineRunner } from "../process/line-runner";
import { createProcessRunner } from "../process/runner";
import { registerConnectionIpc, registerConnectionProgressIpc } from "../runtime/connection-channels";
import { createConnectionStore, createRuntimeConnector, followReconnects } from "../runtime/connection-store";
import { applyDevRelayOrExit } from "../runtime/dev-relay";
import { locatedRuntimeEnvironment } from "../runtime/environment";
import { runningMivo } from "../runtime/locate";
import { powerEventForwarder, registerPowerStampsIpc } from "../runtime/power-events";
import { watchDesktopPresence } from "../runtime/presence";
import { connectRecordsRuntime } from "../runtime/records-runtime";
import { registerRelayIpc, relayCommands } from "../runtime/relay";
import { processRunnerWithProxy, startSystemProxy } from "../runtime/system-proxy";
import { startTraceSpan } from "../telemetry/traces";
import { registerUpdateIpc } from "../updates/channels";
import { createSchemeHandler, MIVO_SCHEME, webSource } from "../window/app-scheme";
import { denyAllPermissions } from "../window/permissions";
import { registerViewFrameIpc } from "../window/view-frames";
import { openAccountRecords } from "./account-side";
import { readWebBuildId, registerBuildStatusIpc } from "./build-status";
import { publishSystemLocale } from "./locale";
import { openMainWindow } from "./main-window";
import { openRuntimeSide } from "./runtime-side";
import { type StartStop, serviceUrlsOrExit } from "./services";
import type { Startup } from "./startup";

/** Brings up everything that needs the host, in this order, and ends with the page in its window. */
export async function continueAfterReady(startup: Startup): Promise<void> {
  const { host, build, location, locator, quit, telemetryPolicy } = startup;
  const { app, channels, network, shell, windows } = host;
  if (!startup.links.primary || quit.isQuitting()) return;

  const startStop: StartStop = {
    report: (line) => process.stderr.write(`${line}\n`),
    exit: app.exit,
  };
  const services = serviceUrlsOrExit(app.argv, build.packaged, startStop);
  if (!services) return;

  // The page's files, and what the page may do
  denyAllPermissions(host.permissions);
  const source = webSource(app.argv, app.appPath, build.packaged);
  host.scheme.handle(MIVO_SCHEME.scheme, createSchemeHandler(source, network.fetch));
  registerViewFrameIpc(channels, startup.viewFrames);
  registerBuildStatusIpc(channels, startup.buildId, () =>
    readWebBuildId(source, async (url) => (await network.fetch(url)).text()),
  );

  // The Runtime's program
  const command = runningMivo(locator);
  const environment = locatedRuntimeEnvironment(location, locator);
  const run = processRunnerWithProxy(environment, createProcessRunner);
  const { runtime, vault } = await openRuntimeSide(startup, command, run);
  registerUpdateIpc(channels, undefined);
  if (!(await applyDevRelayOrExit({ location, services, command, run }, startStop))) return;
  if (quit.isQuitting()) return;

  // The connection to it
  const powerEvents = powerEventForwarder(windows.all);
  registerPowerStampsIpc(channels, powerEvents.stamps);
  const connector = createRuntimeConnector(runtime.connect, () => refreshProxy(), quit.isQuitting);
  const refreshProxy = startSystemProxy({
    target: services.relay,
    resolve: network.resolveProxy,
    environment,
    connection: connector.connection,
    signals: host.power,
    onPowerEvent: powerEvents.forward,
    onNetworkRefresh: () => {},
  });
  const store = createConnectionStore(connector.connect, () => startTraceSpan("desktop.runtime.connect"));
  const records = connectRecordsRuntime(
    store.current,
    {},
    { rediscover: store.reconnect, quitting: quit.isQuitting, powerEpoch: powerEvents.epoch },
  );
  const connection = followReconnects(store, records);
  const recheckTelemetry = runtime.reconnectForTelemetry(connection);
  const presence = watchDesktopPresence(connection.current);
  publishSystemLocale(records, startup.formats.locale);
  registerConnectionIpc(channels, connection);
  registerConnectionProgressIpc(channels, runtime.progress);
  const relay = relayCommands(command, run, createLineRunner(environment), shell.openExternal);
  registerRelayIpc(channels, relay, windows.all);

  // The person
  await openAccountRecords(startup, {
    runtime: records,
    services,
    vault,
    onAccount(confirmed) {
      const account = confirmed?.account ?? null;
      if (telemetryPolicy.update(account, confirmed?.telemetry)) void recheckTelemetry();
      presence.select(account);
    },
  });

  await openMainWindow(startup, {
    isFirstRunDone: async () => false,
    onOpen: (window) => presence.watch(window, host.power),
  });
}
