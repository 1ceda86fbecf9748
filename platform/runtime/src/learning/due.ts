import type { SessionState } from "@mivo/shared/runtime/protocol/enums";

const MINUTE = 60_000;
/** Nobody answers a run of a schedule, or a chat that was put away. */
const OVER_MS = MINUTE;
/** Whoever reads a long answer first comes back within that time. */
const QUIET_MS = 10 * MINUTE;
/** After an update, or a long time away, nobody wants to pay for a look at all that ever was. */
const STALE_MS = 24 * 60 * MINUTE;

interface WorkDone {
  readonly state: SessionState;
  /** Messages wait, or the coworker does for an answer. */
  readonly isWaiting: boolean;
  /** The chat has text of the person's that was not sent yet. */
  readonly isWriting: boolean;
  readonly isScheduled: boolean;
  readonly isArchived: boolean;
  /** Since when nothing has happened there. */
  readonly quietMs: number;
}

/** When a coworker may learn from what it did: once the work is over, and never while the person is at it. */
export function whenToLearn(work: WorkDone, quietMs = QUIET_MS): "now" | "later" | "never" {
  // The end of its next turn brings it back.
  if (work.state !== "done" || work.quietMs > STALE_MS) return "never";
  if (work.isWaiting || (work.isWriting && !work.isArchived)) return "later";
  const isOver = work.isScheduled || work.isArchived;
  return work.quietMs < (isOver ? Math.min(OVER_MS, quietMs) : quietMs) ? "later" : "now";
}
