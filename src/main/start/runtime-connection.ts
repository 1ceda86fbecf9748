import type { DesktopComputerUse } from "../computer-use/host";
import { createLineRunner } from "../process/line-runner";
import { createProcessRunner, type ProcessRunner } from "../process/runner";
import { ownIdentity } from "../process/start-time";
import { registerConnectionIpc, registerConnectionProgressIpc } from "../runtime/connection-channels";
import { createConnectionStore, createRuntimeConnector, followReconnects } from "../runtime/connection-store";
import { runtimeEnvironment } from "../runtime/environment";
import { watchForHang } from "../runtime/hang-watch";
import { type HarnessLister, mainHarnesses } from "../runtime/harnesses";
import type { ConnectionView, RuntimeSide } from "../runtime/lifecycle";
import { powerEventForwarder, registerPowerStampsIpc } from "../runtime/power-events";
import { connectRecordsRuntime, type RecordsRuntime } from "../runtime/records-runtime";
import { registerRelayIpc, relayCommands } from "../runtime/relay";
import { type SystemProxyOptions, startSystemProxy } from "../runtime/system-proxy";
import { betaUserData, createMoveToStable, registerMoveToStableIpc } from "../storage/channel-move";
import { startTraceSpan } from "../telemetry/client/traces";
import type { ServiceUrls } from "./services";
import type { Startup } from "./start-parts";

/** The Runtime's command-line tool, and how it is run. */
export interface RuntimeTool {
  readonly command: string;
  readonly environment: NodeJS.ProcessEnv;
  readonly run: ProcessRunner;
}

interface RuntimeConnection {
  readonly connection: ConnectionView;
  /** The main process's own client. */
  readonly records: RecordsRuntime;
  readonly harnesses: HarnessLister;
}

/** Connects to the Runtime, keeps the connection over sleep and network changes, and offers it to the page. */
export function connectToRuntime(
  startup: Startup,
  { command, environment, run }: RuntimeTool,
  runtime: RuntimeSide,
  services: ServiceUrls,
  computerUse: DesktopComputerUse,
  onNetworkRefresh: SystemProxyOptions["onNetworkRefresh"],
): RuntimeConnection {
  const { host, build, location, quit, diagnostics } = startup;
  const { app, channels, network, shell, windows } = host;

  const powerEvents = powerEventForwarder(windows.all);
  registerPowerStampsIpc(channels, powerEvents.stamps);
  const connector = createRuntimeConnector(runtime.connect, () => refreshProxy(), quit);
  const refreshProxy = startSystemProxy({
    target: services.relay,
    resolve: network.resolveProxy,
    environment,
    connection: connector.connection,
    signals: host.power,
    onPowerEvent(kind) {
      powerEvents.forward(kind);
      if (kind === "resume") void diagnostics.telemetry.resume();
    },
    onNetworkRefresh,
  });
  const store = createConnectionStore(connector.connect, () => startTraceSpan("desktop.runtime.connect"));
  watchForHang(store, network.fetch, quit.isQuitting);
  const client = { rediscover: store.reconnect, quitting: quit.isQuitting, powerEpoch: powerEvents.epoch };
  const records = connectRecordsRuntime(store.current, computerUse, client);
  computerUse.bindRuntime(records.tools);
  const connection = followReconnects(store, records);
  const harnesses = mainHarnesses(records.tools, powerEvents.epoch);
  diagnostics.health.setRuntime(connection.current, harnesses);
  registerConnectionIpc(channels, connection);
  registerConnectionProgressIpc(channels, runtime.progress);

  const relay = relayCommands(
    command,
    run,
    createLineRunner(runtimeEnvironment(location)),
    shell.openExternal,
  );
  registerRelayIpc(channels, relay, windows.all);

  startup.lifetime.resume = async () => {
    runtime.restart();
    await computerUse.resume();
    quit.cancel();
    void connection.reconnect();
  };

  const stable = betaUserData(app.path("appData"));
  const mover = createMoveToStable({
    build,
    source: location.userData,
    stable,
    command,
    identity: ownIdentity(),
    runStable: createProcessRunner(runtimeEnvironment({ ...location, userData: stable })),
    protocolClientName: app.protocolClientName,
    stopOwnRuntime: runtime.stop,
    restartOwnRuntime: startup.lifetime.resume,
    openExternal: shell.openExternal,
  });
  registerMoveToStableIpc(channels, mover);
  return { connection, records, harnesses };
}
