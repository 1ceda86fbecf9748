import type { ConnectionProgress, ConnectionResult } from "@mivo/shared/bridge/contract";
import { createCoalescedRun } from "@mivo/shared/values/serial-queue";
import { reportMainError, reportTo } from "../process/errors";
import type { ProcessRunner } from "../process/runner";
import { isPidInUse, type RecordedProcess } from "../process/start-time";
import { killRuntimeProcess } from "../process/tree-kill";
import {
  type AccountUnlock,
  connectDaemon,
  QUITTING,
  type StartupExit,
  startupExitDetail,
} from "./daemon-connect";
import { type DaemonRecord, readDaemonRecord } from "./daemon-record";
import { type Fetch, readRuntimeHealth } from "./health";

/** The longest wait for the Runtime to stop when it is asked to. */
export const QUIT_GRACE_MS = 3000;
/** The longest time that stopping the Runtime may take in all. */
export const QUIT_BOUND_MS = QUIT_GRACE_MS + 5000;

const STARTUP_EXIT_LIMIT = 3;
const SITE = "main.runtime.open";

interface StopDeps {
  readonly readRuntimeProcess: (runtimeDirectory: string) => Promise<DaemonRecord | null>;
  readonly killRuntimeProcess: (record: RecordedProcess, deadline: number) => Promise<void>;
}

const STOP_DEPS: StopDeps = { readRuntimeProcess: readDaemonRecord, killRuntimeProcess };

/** Asks the daemon to stop. One that does not obey is ended, if it is still the one that was recorded. */
export async function stopRuntime(
  command: string,
  run: ProcessRunner,
  runtimeDirectory: string,
  deadline: number = Date.now() + QUIT_BOUND_MS,
  deps: StopDeps = STOP_DEPS,
): Promise<void> {
  const timeoutMs = Math.max(0, Math.min(QUIT_GRACE_MS, deadline - Date.now()));
  // Read first: a daemon that stops takes its record away.
  const recorded = deps.readRuntimeProcess(runtimeDirectory);
  // Ended at once when its time is up: Mivo may not live long enough for a gentler end.
  const signal = AbortSignal.timeout(timeoutMs);
  const result = await run(command, ["daemon", "stop"], { signal, waitForExit: true });
  if (result.status === "exited" && result.code === 0) return;
  const record = await recorded;
  if (record && mayBeAlive(record.pid)) await deps.killRuntimeProcess(record, deadline);
}

function mayBeAlive(pid: number): boolean {
  try {
    return isPidInUse(pid);
  } catch (error) {
    reportMainError(error, { site: "main.process.table" });
    return true;
  }
}

/** What the Runtime side tells the rest of the application. */
interface RuntimeListener {
  /** The tool ended before any progress, that often in a row; none once it got further. */
  readonly onStartupExits?: (exits: readonly StartupExit[]) => void;
  /** The Runtime can be asked for its install id. Told once. */
  readonly onReady?: () => void;
}

/** Watches for a Runtime that ends right at its start, again and again, and reports it once. */
function createStartupWatch({ onStartupExits }: RuntimeListener) {
  let exits: readonly StartupExit[] = [];
  let isReported = false;
  return (result: ConnectionResult): void => {
    const exit = startupExitDetail(result);
    if (!exit) {
      exits = [];
      onStartupExits?.(exits);
      if (!("error" in result)) isReported = false;
    } else if (!isReported) {
      exits = [...exits, exit];
      if (exits.length < STARTUP_EXIT_LIMIT) return;
      isReported = true;
      onStartupExits?.(exits);
      reportMainError(new Error("Bundled Runtime exited before its first progress frame"), {
        site: SITE,
        startupExitCodes: exits.map((exit) => exit.exit_code),
      });
    }
  };
}

/** The Runtime from its first connect until it is stopped; a stopped one never connects again. */
interface AppRuntime {
  connect(): Promise<ConnectionResult>;
  progress(): ConnectionProgress;
  stop(): Promise<void>;
}

export function createAppRuntime(
  command: string,
  run: ProcessRunner,
  runtimeDirectory: string,
  stopDeps: StopDeps = STOP_DEPS,
  unlock?: AccountUnlock["unlock"],
  watchStartup: (result: ConnectionResult) => void = createStartupWatch({}),
): AppRuntime {
  const lifetime = new AbortController();
  const { signal } = lifetime;
  let progress: ConnectionProgress = "starting";
  let connecting: Promise<ConnectionResult> | undefined;

  const runWhileAlive: ProcessRunner = (command, args, options) => run(command, args, { ...options, signal });
  const setProgress = (state: ConnectionProgress) => {
    progress = state;
  };

  return {
    async connect() {
      if (signal.aborted) return QUITTING;
      setProgress("starting");
      const account = unlock && { unlock, signal };
      connecting = connectDaemon(command, runWhileAlive, setProgress, account);
      const result = await connecting;
      setProgress("starting");
      if (!signal.aborted) watchStartup(result);
      return result;
    },
    progress: () => progress,
    async stop() {
      const deadline = Date.now() + QUIT_BOUND_MS;
      lifetime.abort();
      await connecting;
      await stopRuntime(command, run, runtimeDirectory, deadline, stopDeps);
    },
  };
}

export interface RuntimeOptions {
  readonly command: string;
  readonly run: ProcessRunner;
  readonly runtimeDirectory: string;
  readonly fetchHealth: Fetch;
  readonly isQuitting: () => boolean;
  /** Whether the Runtime must not send telemetry now. */
  readonly mustTelemetryBeOff: () => boolean;
  /** Only where the Runtime keeps the key of the account file. */
  readonly unlock?: AccountUnlock["unlock"] | undefined;
  readonly listener?: RuntimeListener;
  readonly stopDeps?: StopDeps;
}

/** The connection as the rest of the application sees it. */
export interface ConnectionView {
  current(): Promise<ConnectionResult>;
  reconnect(): Promise<ConnectionResult>;
}

export interface RuntimeSide extends AppRuntime {
  /** Makes a stopped Runtime ready to connect again. */
  restart(): void;
  /** Gives a trigger that restarts a Runtime which sends telemetry although it must not. */
  reconnectForTelemetry(view: ConnectionView): () => Promise<void>;
}

type TelemetryCheck = "ready" | "enabled" | "unavailable";

/** The Runtime over all its stops and restarts. Nobody whose telemetry must be off gets a daemon that sends it. */
export function openRuntime(options: RuntimeOptions): RuntimeSide {
  const { command, run, runtimeDirectory, isQuitting, mustTelemetryBeOff, unlock } = options;
  const { listener = {}, stopDeps = STOP_DEPS } = options;
  const watchStartup = createStartupWatch(listener);
  const start = () => createAppRuntime(command, run, runtimeDirectory, stopDeps, unlock, watchStartup);

  let runtime = start();
  let isReadyTold = false;
  /** The last daemon that said that it sends nothing. */
  let verified: DaemonRecord | undefined;

  const tellReady = () => {
    if (isReadyTold) return;
    isReadyTold = true;
    listener.onReady?.();
  };
  // With a keyed account file the person may be asked for the key, once: the first connect does that.
  if (!unlock && !isQuitting()) tellReady();

  const isVerified = async (port: number): Promise<boolean> => {
    if (verified?.port !== port) return false;
    const record = await readDaemonRecord(runtimeDirectory);
    return record?.port === port && record.pid === verified.pid && record.started_at === verified.started_at;
  };

  const checkTelemetry = async (result: ConnectionResult): Promise<TelemetryCheck> => {
    if (!mustTelemetryBeOff() || "error" in result) return "ready";
    const port = Number(new URL(result.url).port);
    if (await isVerified(port)) return "ready";
    const health = await readRuntimeHealth(result, options.fetchHealth);
    if (!mustTelemetryBeOff() || isQuitting()) return "ready";
    if (!health) return "unavailable";
    if (health.telemetry_off !== true) return "enabled";
    verified = { pid: health.pid, started_at: health.started_at, port };
    return "ready";
  };

  const restart = () => {
    runtime = start();
  };

  const connectChecked = async (): Promise<readonly [ConnectionResult, TelemetryCheck]> => {
    const result = await runtime.connect();
    return [result, await checkTelemetry(result)];
  };

  const connect = async (): Promise<ConnectionResult> => {
    let [result, telemetry] = await connectChecked();
    if (telemetry === "enabled") {
      await runtime.stop();
      if (!isQuitting()) restart();
      if (isQuitting()) return QUITTING;
      [result, telemetry] = await connectChecked();
    }
    if (telemetry === "enabled") {
      const error = "Could not turn telemetry off in the Runtime";
      reportMainError(new Error(error), { site: SITE });
      return { error };
    }
    if (telemetry === "unavailable") return { error: "Could not verify that Runtime telemetry is off" };
    if (!("error" in result)) tellReady();
    return result;
  };

  return {
    connect,
    progress: () => runtime.progress(),
    stop: () => runtime.stop(),
    restart,
    reconnectForTelemetry: (view) =>
      createCoalescedRun(async () => {
        if ((await checkTelemetry(await view.current())) === "enabled") await view.reconnect();
      }, reportTo(SITE)),
  };
}
