import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { onAppDataReset } from "./lifecycle";
import { isEndedState } from "./session-status";

/** A request to stop a session. It is over when the Runtime has answered and the session was seen to end. */
export interface PendingStop {
  /** The Runtime has not answered yet. */
  pending: boolean;
  observedStopped: boolean;
  /** Null where the Runtime accepted the request. */
  readonly outcome: Promise<RuntimeErrorData | null>;
}

const stops = new Map<string, PendingStop>();
/** A message of the send queue, or a start, in delivery. */
type StopChild = number | string;
/** The session that each child waits for. */
const parents = new Map<StopChild, string>();
const inherited = new Map<StopChild, PendingStop>();
/** What gives up, as soon as its session is to stop, what is being done for it. */
const signals = new Map<string, AbortController>();

onAppDataReset(clearStopTracking);

/** The stop that concerns the child, which is a message or start in delivery, or else the session's own. */
export function pendingStop(sessionId: string, child?: StopChild): PendingStop | undefined {
  return (child === undefined ? undefined : inherited.get(child)) ?? stops.get(sessionId);
}

/** The stop that began while the child was on its way, or was under way when it set out. */
export const childStop = (child: StopChild): PendingStop | undefined => inherited.get(child);

/** Null ends the session's stop. What was in delivery when it began stays stopped. */
export function setPendingStop(sessionId: string, stop: PendingStop | null): void {
  if (!stop) {
    stops.delete(sessionId);
    return;
  }
  stops.set(sessionId, stop);
  signals.get(sessionId)?.abort();
  signals.delete(sessionId);
  for (const [child, parent] of parents) if (parent === sessionId) inherited.set(child, stop);
}

/** Aborts with the session's next stop. */
export function stopSignal(sessionId: string): AbortSignal {
  const controller = signals.get(sessionId) ?? new AbortController();
  signals.set(sessionId, controller);
  return controller.signal;
}

export function linkChildStop(sessionId: string, child: StopChild): void {
  parents.set(child, sessionId);
  const stop = stops.get(sessionId);
  if (stop?.pending) inherited.set(child, stop);
}

export function unlinkChildStop(child: StopChild): void {
  parents.delete(child);
  inherited.delete(child);
}

/** Hears of every state that the Runtime tells of a session. */
export function observeSessionState(sessionId: string, state: SessionState): void {
  const stop = stops.get(sessionId);
  if (!stop || !isEndedState(state)) return;
  stop.observedStopped = true;
  if (!stop.pending) stops.delete(sessionId);
}

export function clearStopTracking(): void {
  stops.clear();
  parents.clear();
  inherited.clear();
  signals.clear();
}
