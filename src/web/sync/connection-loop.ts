import type { Connection, ConnectionResult } from "@mivo/shared/bridge/contract";
import { type HandledContext, reportHandledError } from "@mivo/shared/report/handled";
import {
  isOfflineError,
  isRequestFault,
  isTransportFailure,
  NO_ANSWER,
  toRuntimeError,
} from "@mivo/shared/runtime/calling/call-failure";
import { pagePowerEpoch, whenAwake } from "@mivo/shared/runtime/calling/power-epoch";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { createBackoff } from "@mivo/shared/values/backoff";
import type { Schedule } from "@mivo/shared/values/schedule";
import { isConnection } from "../device/connection";
import { hasLeaveGuards } from "../router/leave-guards";
import { relayStatusStore } from "../runtime/computer-presence";
import { setConnectionResult } from "../stores/connection";
import { setHarnessError } from "../stores/harnesses";
import { setSessionListError } from "../stores/sessions";
import { isReadOnly, setReadOnly } from "../ui/read-only";
import { forgetCopiedSessions, paintCopiedSessions, sessionsOfChat } from "./copied-sessions";

const FIRST_RETRY_MS = 1000;
const MAX_RETRY_MS = 30_000;

interface ConnectionLoopOptions {
  readonly isLive: () => boolean;
  readonly schedule: Schedule;
  readonly reconnect: () => Promise<ConnectionResult>;
  readonly copy: {
    hasCopy(): Promise<boolean>;
    paint(isCurrent: () => boolean): Promise<boolean>;
  };
  /** Gives up the connection, for the saved copy. */
  readonly suspend: () => void;
  /** The chat on screen. */
  readonly focused: () => string | null;
  readonly connected: (connection: Connection) => void;
}

/** Gets the page its first connection and, while there is none, shows the saved copy where one exists. */
export function createConnectionLoop(options: ConnectionLoopOptions) {
  const { isLive, schedule, reconnect, copy, suspend, focused, connected } = options;
  const backoff = createBackoff(FIRST_RETRY_MS, MAX_RETRY_MS);
  let cancelRetry = () => {};
  const isShown = () => isLive() && isReadOnly();

  function adopt(connection: Connection) {
    backoff.reset();
    setReadOnly(false);
    connected(connection);
  }

  async function show(): Promise<void> {
    const status = relayStatusStore.getSnapshot();
    if (status?.lastSeen === undefined || status.copy !== true) return setReadOnly(false);
    if (isReadOnly() || !(await copy.hasCopy())) return;
    if (!isLive() || relayStatusStore.getSnapshot() !== status || hasLeaveGuards()) return;
    setReadOnly(true);
    suspend();
    await copy.paint(isShown);
    const chat = focused();
    if (isShown() && chat !== null) await focus(chat);
  }

  const focus = (chat: string) => paintCopiedSessions(sessionsOfChat(chat), isShown);

  function retryLater() {
    cancelRetry = schedule(() => {
      pagePowerEpoch();
      cancelRetry = whenAwake(() => void take(reconnect));
    }, backoff.next());
  }

  async function take(ask: () => Promise<ConnectionResult>): Promise<void> {
    const result = await ask();
    if (!isLive()) return;
    setConnectionResult(result);
    if (isConnection(result)) return adopt(result);
    await show();
    if (isShown()) retryLater();
  }

  setReadOnly(false);
  forgetCopiedSessions();
  return {
    /** Asks for the first connection. */
    start: take,
    /** Shows the saved copy, if there is one and the computer is known to be away. */
    show,
    /** Shows what the copy holds of a chat. */
    focus,
    stop() {
      cancelRetry();
      setReadOnly(false);
    },
  };
}

interface OpenFailure {
  /** The computer slept while the connection was being opened. */
  readonly isSuspended: boolean;
  readonly context: HandledContext;
  readonly error: RuntimeErrorData;
}

/** Why the tools of a connection could not be opened. */
export function classifyOpenFailure(failure: unknown, powerEpochAtStart: number): OpenFailure {
  const isSuspended = pagePowerEpoch() !== powerEpochAtStart && isTransportFailure(failure);
  const error = isSuspended ? NO_ANSWER : toRuntimeError(failure);
  const isOffline = isSuspended || isOfflineError(failure);
  return {
    isSuspended,
    error,
    context: {
      site: "runtime.connect",
      code: !isOffline && isRequestFault(failure) ? "internal_error" : error.code,
      ...(isOffline && { expected: "offline" }),
    },
  };
}

/** Reports the failure, and shows it where sessions and AI apps are listed. */
export function publishOpenFailure(failure: unknown, { context, error }: OpenFailure): void {
  reportHandledError(failure, context);
  setSessionListError(error);
  setHarnessError(error);
}
