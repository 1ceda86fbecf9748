import { connect } from "node:net";
import type { Connection } from "@mivo/shared/bridge/contract";
import type { PowerEvent } from "@mivo/shared/bridge/power-stamps";
import { isTimeoutError } from "@mivo/shared/runtime/calling/connection-errors";
import type { PrivateEndpointAddress } from "@mivo/shared/runtime/private-endpoint";
import { causeChain } from "@mivo/shared/values/cause-chain";
import { createCoalescedRun } from "@mivo/shared/values/serial-queue";
import { untilAborted } from "@mivo/shared/values/until-aborted";
import type { HostPower } from "../host";
import { errorCode, type MainReportContext, reportMainError, reportTo } from "../process/errors";
import type { ProcessRunner } from "../process/runner";
import { createDeadline, type DeadlineRecord, SLEPT_MS } from "./deadline";

// Only the desktop can ask the system for its proxies. The Runtime learns them from the environment it starts in
// and, while it runs, by a request.

export const SYSTEM_PROXY_PATH = "/app/system-proxy";
export const SYSTEM_PROXY_ENV = "MIVO_SYSTEM_PROXY_PAC";
export const PAC_MAX_BYTES = 4096;
export const PROXY_DEADLINE_MS = 5000;
export const PROXY_POLL_MS = 60_000;

const NO_PROXY = "DIRECT";

type NetworkChange = "resume" | "unlock-screen" | "poll";
type Trigger = "other" | "resume" | "unlock" | "poll";
type ReportedTrigger = Trigger | "startup" | "retry";

const TRIGGERS: Readonly<Record<NetworkChange, Trigger>> = {
  resume: "resume",
  "unlock-screen": "unlock",
  poll: "poll",
};

/**
 * Gives the daemon's start the system's proxy and the way to this process's phone calls; no other command sees them. That
 * way is a secret, and other programs can read the environment: it follows the owner's key, on a line of its own.
 */
export function processRunnerWithProxy(
  environment: NodeJS.ProcessEnv,
  createRunner: (env: NodeJS.ProcessEnv) => ProcessRunner,
  phoneCallHost?: () => Promise<PrivateEndpointAddress | undefined>,
): ProcessRunner {
  return async (command, args, options) => {
    if (args[0] === "daemon" && args[1] === "connect") {
      const phone = options?.signal?.aborted ? undefined : await phoneCallHost?.();
      const stdin = phone && `${options?.stdin ?? ""}\n${JSON.stringify(phone)}`;
      return createRunner(environment)(command, args, { ...options, ...(stdin && { stdin }) });
    }
    const { [SYSTEM_PROXY_ENV]: _, ...others } = environment;
    return createRunner(others)(command, args, options);
  };
}

/** Calls for a refresh whenever the network may have changed. */
export function watchProxySignals(
  signals: HostPower,
  onPowerEvent: (kind: PowerEvent) => void,
  onNetworkChange: (change: NetworkChange) => void,
  repeat: (action: () => void, ms: number) => void = repeatInBackground,
): void {
  signals.on("suspend", () => onPowerEvent("suspend"));
  signals.on("resume", () => {
    onPowerEvent("resume");
    onNetworkChange("resume");
  });
  signals.on("unlock-screen", () => onNetworkChange("unlock-screen"));
  repeat(() => onNetworkChange("poll"), PROXY_POLL_MS);
}

const repeatInBackground = (action: () => void, ms: number): void => void setInterval(action, ms).unref();

/** What the publisher knows of the computer's sleep and of its own lookups. Times are those of the wall clock. */
interface PublisherState {
  readonly createdAt: number;
  epoch: number;
  isAwake: boolean;
  /** The latest wake, until the computer sleeps again. */
  resumed: { readonly epoch: number; readonly at: number; lastAckMs?: number } | undefined;
  /** Since the last sleep or wake. */
  lastSuccessAt: number | undefined;
  pendingLookups: number;
}

export interface SystemProxyOptions {
  /** The address whose proxies are looked up. */
  readonly target: string;
  readonly resolve: (url: string) => Promise<string>;
  /** Shared with `processRunnerWithProxy`. */
  readonly environment: NodeJS.ProcessEnv;
  readonly connection: () => Connection | undefined;
  readonly signals: HostPower;
  readonly onPowerEvent: (kind: PowerEvent) => void;
  readonly onNetworkRefresh: (change: NetworkChange) => void;
  readonly repeat?: (action: () => void, ms: number) => void;
}

/** Keeps the Runtime's idea of the system's proxy fresh. Returns what asks for a refresh and waits for it. */
export function startSystemProxy(options: SystemProxyOptions): () => Promise<void> {
  const { environment, connection } = options;
  const state: PublisherState = {
    createdAt: Date.now(),
    epoch: 0,
    isAwake: true,
    resumed: undefined,
    lastSuccessAt: undefined,
    pendingLookups: 0,
  };
  let asked: Trigger | undefined;
  let retried: Trigger | undefined;
  let isFirst = true;
  /** A Runtime that is gone is not asked again; the next one has another connection. */
  let refusing: Connection | undefined;

  const refresh = createCoalescedRun(async () => {
    const trigger = asked ?? retried;
    const isRetry = asked === undefined;
    asked = undefined;
    if (trigger === undefined) return;
    const startedIn = state.epoch;
    const reported = isRetry ? "retry" : isFirst && trigger === "other" ? "startup" : trigger;
    isFirst = false;

    const answer = await resolveSystemProxy(options.target, options.resolve, state, reported);
    // Right after a wake the network is often not there yet.
    const mayRetry = answer === "timed out" && !isRetry && state.resumed?.epoch === startedIn;
    retried = mayRetry ? trigger : undefined;
    if (mayRetry) void refresh();

    const pac = usableProxy(answer);
    environment[SYSTEM_PROXY_ENV] = pac;
    const current = connection();
    if (!current || current === refusing) return;
    const isRefused = await publishSystemProxy(current, pac, state, trigger);
    refusing = isRefused ? current : undefined;
  }, reportTo("main.proxy.refresh"));
  const request = (trigger: Trigger) => {
    asked ??= trigger;
    return refresh();
  };

  watchProxySignals(
    options.signals,
    (kind) => {
      state.epoch += 1;
      state.isAwake = kind === "resume";
      state.lastSuccessAt = undefined;
      state.resumed = state.isAwake ? { epoch: state.epoch, at: Date.now() } : undefined;
      retried = undefined;
      options.onPowerEvent(kind);
    },
    (change) => {
      options.onNetworkRefresh(change);
      void request(TRIGGERS[change]);
    },
    options.repeat,
  );
  return () => request("other");
}

interface ProxyAnswer {
  readonly pac: string;
}

const usableProxy = (answer: ProxyAnswer | "timed out" | undefined): string =>
  typeof answer === "object" && Buffer.byteLength(answer.pac) <= PAC_MAX_BYTES && !answer.pac.includes("\0")
    ? answer.pac
    : NO_PROXY;

/** Asks the system for the target's proxies, for as long as that is worth it. */
export async function resolveSystemProxy(
  target: string,
  resolve: (url: string) => Promise<string>,
  state: PublisherState,
  trigger: ReportedTrigger,
): Promise<ProxyAnswer | "timed out" | undefined> {
  const startedAt = Date.now();
  const { epoch, isAwake, resumed } = state;
  const deadline = createDeadline(() => state.epoch, PROXY_DEADLINE_MS);

  const lookUp = async (): Promise<ProxyAnswer> => {
    state.pendingLookups += 1;
    try {
      const pac = await resolve(target);
      if (state.epoch === epoch) state.lastSuccessAt = Date.now();
      return { pac };
    } finally {
      state.pendingLookups -= 1;
    }
  };
  const reportFailure = (error: unknown, timedOut: boolean, source: "timer" | "resolver") => {
    const firedAt = source === "timer" ? deadline.firedAt() : deadline.markFired();
    const detail = {
      refresh_trigger: trigger,
      arm_power_epoch: epoch,
      fire_power_epoch: state.epoch,
      lookup_start_ms: startedAt - state.createdAt,
      deadline_fire_ms: firedAt - state.createdAt,
      started_awake: isAwake,
      pending_lookups: state.pendingLookups,
      since_resume_ms: resumed && startedAt - resumed.at,
      since_last_success_ms: state.lastSuccessAt && firedAt - state.lastSuccessAt,
      deadline_source: source,
    };
    const fields = reportFieldsFor(error, deadline, "main.proxy.resolve", timedOut);
    reportMainError(error, { ...fields, ...(timedOut && { proxyResolve: clamped(detail) }) });
  };

  try {
    const answer = await untilAborted(lookUp(), deadline.signal);
    if (answer) return answer;
    reportFailure(new Error("System proxy lookup timed out"), true, "timer");
    return "timed out";
  } catch (error) {
    const timedOut = isTimeoutError(error);
    reportFailure(error, timedOut, "resolver");
    return timedOut ? "timed out" : undefined;
  } finally {
    deadline.dispose();
  }
}

/** Tells the running Runtime. True when nobody listens at its address any more. */
export async function publishSystemProxy(
  connection: Connection,
  pac: string,
  state: PublisherState,
  trigger: Trigger,
): Promise<boolean> {
  const site = "main.proxy.publish";
  const startedAt = Date.now();
  const { epoch, resumed } = state;
  let probe: Promise<boolean> | undefined;
  const deadline = createDeadline(
    () => state.epoch,
    PROXY_DEADLINE_MS,
    (firedAt) => {
      const slept = firedAt >= startedAt + PROXY_DEADLINE_MS + SLEPT_MS;
      if (!slept) probe = isRuntimeOffline(connection);
    },
  );
  try {
    const response = await fetch(new URL(SYSTEM_PROXY_PATH, connection.url), {
      method: "POST",
      headers: { authorization: `Bearer ${connection.token}`, "content-type": "application/json" },
      body: JSON.stringify({ pac }),
      redirect: "error",
      signal: deadline.signal,
    });
    await response.body?.cancel();
    if (response.ok) {
      if (resumed) resumed.lastAckMs = Date.now() - resumed.at;
    } else {
      const { status: httpStatus } = response;
      reportMainError(new Error("The Runtime did not answer"), { site, httpStatus });
    }
    return false;
  } catch (error) {
    const timedOut = isTimeoutError(error);
    const isRefused = hasConnectionRefused(error) || (timedOut && (await probe) === true);
    const sinceResume = (time: number) => (resumed && state.epoch === epoch ? time - resumed.at : undefined);
    const detail = {
      refresh_trigger: trigger,
      power_epoch: epoch,
      post_start_ms: sinceResume(startedAt),
      deadline_fire_ms: sinceResume(deadline.firedAt()),
      last_ack_ms: state.epoch === epoch ? resumed?.lastAckMs : undefined,
    };
    reportMainError(error, {
      ...reportFieldsFor(error, deadline, site, timedOut),
      ...(isRefused && { expected: "offline" }),
      ...(timedOut && { proxyPublish: clamped(detail) }),
    });
    return isRefused;
  } finally {
    deadline.dispose();
  }
}

const MAX_REPORTED = 0x7fffffff;

/** Numbers as a report takes them; what is not known is left out. */
const clamped = (detail: Readonly<Record<string, unknown>>) =>
  Object.fromEntries(
    Object.entries(detail)
      .filter(([, value]) => value !== undefined)
      .map(([name, value]) => [
        name,
        typeof value === "number" ? Math.min(Math.max(Math.round(value), 0), MAX_REPORTED) : value,
      ]),
  );

export function reportFieldsFor(
  error: unknown,
  deadline: DeadlineRecord,
  site: MainReportContext["site"],
  timedOut: boolean,
): MainReportContext {
  return {
    site,
    ...(timedOut && { failure: { kind: "timeout" } }),
    ...(deadline.interrupted(error, timedOut) && { expected: "offline" }),
  };
}

export const hasConnectionRefused = (error: unknown): boolean =>
  causeChain(error).some((cause) => errorCode(cause) === "ECONNREFUSED");

/** Whether nobody listens at the Runtime's address. A Runtime that is merely slow still takes connections. */
export function isRuntimeOffline({ url }: Connection): Promise<boolean> {
  const { hostname, port } = new URL(url);
  return new Promise((resolve) => {
    const socket = connect({ host: hostname, port: Number(port), timeout: PROXY_DEADLINE_MS });
    const answer = (isOffline: boolean) => {
      socket.destroy();
      resolve(isOffline);
    };
    socket.once("connect", () => answer(false));
    socket.once("timeout", () => answer(false));
    socket.once("error", (error) => answer(errorCode(error) === "ECONNREFUSED"));
  });
}
