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
/** What gives up, as soon as its session is to stop, what is being done for it. */
const signals = new Map<string, AbortController>();

onAppDataReset(clearStopTracking);

export const pendingStop = (sessionId: string): PendingStop | undefined => stops.get(sessionId);

/** Null ends the session's stop. */
export function setPendingStop(sessionId: string, stop: PendingStop | null): void {
  if (!stop) {
    stops.delete(sessionId);
    return;
  }
  stops.set(sessionId, stop);
  signals.get(sessionId)?.abort(stop);
  signals.delete(sessionId);
}

/** Aborts with the session's next stop, which is then its reason. */
export function stopSignal(sessionId: string): AbortSignal {
  const controller = signals.get(sessionId) ?? new AbortController();
  signals.set(sessionId, controller);
  return controller.signal;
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
  signals.clear();
}
