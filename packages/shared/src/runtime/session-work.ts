import type { SessionState } from "./protocol/enums";

/** What a session's work came to, as lists of sessions say it. */
export type SessionStatusState =
  "working" | "needsYou" | "done" | "notResponding" | "stopped" | "paused" | "cancelled" | "lostContact";

export const isRestartMessage = (message: string | undefined): boolean => message === "daemon restarted";

/** A session that failed because the Runtime restarted has only paused. */
export const isStoppedFailure = (state: SessionState, lastErrorMessage: string | undefined): boolean =>
  state === "failed" && !isRestartMessage(lastErrorMessage);

/** `waits`: it asks the person; `lastError`: the message of its last error. */
export function sessionStatusState(
  state: SessionState,
  waits: boolean,
  lastError: string | undefined,
): SessionStatusState {
  switch (state) {
    case "running":
      return waits ? "needsYou" : "working";
    case "done":
    case "cancelled":
      return state;
    case "stalled":
      return "notResponding";
    case "detached":
      return "paused";
    case "failed":
      return isStoppedFailure(state, lastError) ? "stopped" : "paused";
    case "dead":
      return "lostContact";
  }
}
