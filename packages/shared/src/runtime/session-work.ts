import type { SessionState } from "./protocol/enums";
import type { ContinuationProgress } from "./protocol/events";
import type { SessionStatus } from "./protocol/status";

const AT_WORK: Readonly<Record<SessionState, boolean>> = {
  running: true,
  // The AI app has said nothing for a while. Its turn is not over: it may go on, and can be stopped.
  stalled: true,
  done: false,
  failed: false,
  cancelled: false,
  dead: false,
  detached: false,
};

/** Whether a session's turn is under way, be it that the AI app has fallen silent. */
export const isAtWork = (state: SessionState | null | undefined): boolean => Boolean(state && AT_WORK[state]);

type Asked = Partial<Pick<SessionStatus, "pending_permission" | "pending_question">>;

/** Whether a session cannot go on without the person's answer. */
export const waitsForPerson = (status: Asked | null | undefined): boolean =>
  Boolean(status?.pending_permission ?? status?.pending_question);

/** Work that stands still until the person does something about it. */
export interface UnfinishedWork {
  /** Names the message that got no answer. */
  readonly key: string;
  /** The AI app was at work on it already. */
  readonly begun: boolean;
  /** The same may well succeed another time. */
  readonly canSendAgain: boolean;
  /** Since when it stands still. */
  readonly at: number;
}

type Ended = Pick<
  SessionStatus,
  "state" | "unanswered" | "unfinished" | "continuation" | "last_event_at" | "started_at"
>;

/** Null for a session that is at work, has done all that was asked, or goes on by itself. */
export function unfinishedWork(status: Ended): UnfinishedWork | null {
  const last = status.unanswered?.at(-1);
  // What the person stopped they do not want.
  if (!last || last.ending === "stopped" || status.state === "cancelled" || isAtWork(status.state))
    return null;
  if (status.unfinished === "resumes") return null;
  if (status.continuation && isMoveUnderWay(status.continuation.phase)) return null;
  const at = status.last_event_at ?? status.started_at;
  return { key: last.key, begun: last.has_begun, canSendAgain: last.ending === "failed", at };
}

type MovePhase = ContinuationProgress["phase"];
const MOVES: Readonly<Record<MovePhase, boolean>> = {
  waiting: true,
  preparing: true,
  compacting: true,
  continuing: true,
  abandoning: true,
  complete: false,
  failed: false,
  cancelled: false,
  abandoned: false,
};

/** Whether a move to another AI app goes on by itself. */
export const isMoveUnderWay = (phase: MovePhase): boolean => MOVES[phase];

/** What a session's work came to, as lists of sessions say it. */
export type SessionStatusState =
  "working" | "needsYou" | "done" | "notResponding" | "stopped" | "paused" | "cancelled" | "lostContact";

/** What a session says that failed because the Runtime ended in the middle of a turn. */
export const RESTARTED = "daemon restarted";
/** Of a session that failed so, its work has only paused. */
export const isRestartMessage = (message: string | undefined): boolean => message === RESTARTED;

/** What its AI app could not do is not done, though the session takes messages. */
const UNFINISHED_WORK = {
  resumes: "paused",
  waits: "stopped",
} as const satisfies Readonly<Record<NonNullable<SessionStatus["unfinished"]>, SessionStatusState>>;

/** `waits`: it asks the person; `byRestart`: it failed because the Runtime restarted. */
export function sessionStatusState(
  state: SessionState,
  waits: boolean,
  byRestart: boolean,
  unfinished: SessionStatus["unfinished"],
): SessionStatusState {
  switch (state) {
    case "running":
      return waits ? "needsYou" : "working";
    case "done":
      return unfinished ? UNFINISHED_WORK[unfinished] : "done";
    case "cancelled":
      return "cancelled";
    case "stalled":
      return "notResponding";
    case "detached":
      return "paused";
    case "failed":
      return byRestart ? "paused" : "stopped";
    case "dead":
      return "lostContact";
  }
}
