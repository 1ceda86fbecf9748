import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import { isStoppedFailure } from "../../../needs-you/notification-rules";
import type { StatusDescriptor } from "../../../stores/session-status";

/** What a session's work came to, as lists of sessions say it. */
export type SessionStatusState =
  "working" | "needsYou" | "done" | "notResponding" | "stopped" | "paused" | "cancelled" | "lostContact";

export interface SessionStatusBadge extends Pick<StatusDescriptor, "tone"> {
  readonly state: SessionStatusState;
  readonly key: `status.${SessionStatusState}`;
}

const badge = <State extends SessionStatusState>(state: State, tone: SessionStatusBadge["tone"]) => ({
  state,
  key: `status.${state}` as const,
  tone,
});

/** In the order in which a filter lists them. */
export const SESSION_STATUS_BADGES = {
  working: badge("working", "working"),
  needsYou: badge("needsYou", "needs"),
  done: badge("done", "neutral"),
  notResponding: badge("notResponding", "stalled"),
  stopped: badge("stopped", "stopped"),
  paused: badge("paused", "neutral"),
  cancelled: badge("cancelled", "neutral"),
  lostContact: badge("lostContact", "stopped"),
} as const satisfies Readonly<Record<SessionStatusState, SessionStatusBadge>>;

export const SESSION_STATUS_STATES = Object.keys(SESSION_STATUS_BADGES) as readonly SessionStatusState[];

/** `lastError` is the message of the session's last error. */
export function sessionStatusBadge(
  state: SessionState,
  waits: boolean,
  lastError: string | undefined,
): SessionStatusBadge {
  switch (state) {
    case "running":
      return SESSION_STATUS_BADGES[waits ? "needsYou" : "working"];
    case "done":
      return SESSION_STATUS_BADGES.done;
    case "stalled":
      return SESSION_STATUS_BADGES.notResponding;
    case "detached":
      return SESSION_STATUS_BADGES.paused;
    case "failed":
      return SESSION_STATUS_BADGES[isStoppedFailure(state, lastError) ? "stopped" : "paused"];
    case "cancelled":
      return SESSION_STATUS_BADGES.cancelled;
    case "dead":
      return SESSION_STATUS_BADGES.lostContact;
  }
}
