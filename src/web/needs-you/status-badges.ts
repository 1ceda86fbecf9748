import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import {
  isRestartMessage,
  type SessionStatusState,
  sessionStatusState,
} from "@mivo/shared/runtime/session-work";
import type { StatusDescriptor } from "../stores/session-status";

interface SessionStatusBadge extends Pick<StatusDescriptor, "tone"> {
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
export const sessionStatusBadge = (
  state: SessionState,
  waits: boolean,
  lastError: string | undefined,
  unfinished: SessionStatus["unfinished"],
): SessionStatusBadge =>
  SESSION_STATUS_BADGES[sessionStatusState(state, waits, isRestartMessage(lastError), unfinished)];
