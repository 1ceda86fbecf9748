import type { EventOf, SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { inOneLine } from "@mivo/shared/values/one-line";
import { detectLoginRequired } from "../../../engines/apps/login-detection";
import type { EventLog } from "../../../stores/event-log";
import { memoizeByObject } from "../../../stores/memo";
import { isRestartError } from "../../../stores/session-status";
import { beginsTurn, tellsOutcome } from "../../../stores/turn-ends";

// Why a coworker's work ended. Here a turn also ends with an error or a usage limit, after which the Runtime may
// still report that it is done, a warning or a changed file, or that the chat could not move to another AI app.

export type ErrorEvent = EventOf<"error">;

type TurnEvents = readonly SessionEvent[];

const isSideEvent = ({ type }: SessionEvent): boolean =>
  type === "warning" || type === "file_change" || type === "continuation_changed";

const isFollowUp = (event: SessionEvent): boolean => isSideEvent(event) || event.type === "done";

/** The events of the last turn; null while the coworker may still answer. Reads no more than that turn. */
export const lastEndedTurn = memoizeByObject((events: EventLog): TurnEvents | null => {
  let index = events.length - 1;
  const at = (position: number) => events.at(position) as SessionEvent;
  while (index >= 0 && isFollowUp(at(index))) index -= 1;
  if (index < 0) return [];
  const followUps = events.slice(index + 1);
  if (!tellsOutcome(at(index)) && !followUps.some(tellsOutcome)) return null;

  let start = index;
  // A turn that was interrupted, or met a missing sign-in, has no outcome of its own.
  while (start > 0 && !beginsTurn(at(start)) && !tellsOutcome(at(start - 1))) start -= 1;
  // What followed the turn before belongs to that one.
  while (start < index && isFollowUp(at(start))) start += 1;
  return events.slice(start);
});

/** The error that ended a turn. A missing sign-in and a restart of the Runtime are told elsewhere. */
export function lastTurnError(turn: TurnEvents): ErrorEvent | null {
  if (detectLoginRequired(turn) !== null) return null;
  const done = turn.findLastIndex(({ type }) => type === "done");
  const last = (done === -1 ? turn : turn.slice(0, done)).findLast((event) => !isSideEvent(event));
  return last?.type === "error" && !isRestartError(last) ? last : null;
}

/** Tells which texts of a turn only repeat the error or the usage limit that ended it. `isSignedOut`: that is told elsewhere. */
export function errorEchoTest(
  turn: Pick<EventLog, "findLast">,
  isSignedOut: boolean,
): (text: string) => boolean {
  const limit = turn.findLast((event) => !isFollowUp(event));
  const last = limit?.type === "rate_limited" ? limit : turn.findLast((event) => !isSideEvent(event));
  const isReason = last?.type === "rate_limited" || (last?.type === "error" && !isRestartError(last));
  if (!isReason || isSignedOut) return () => false;
  return messageEchoMatcher(last.payload.message);
}

/** AI apps repeat a message without its prefix, with more behind it, or only its first part. */
export function messageEchoMatcher(message: string): (text: string) => boolean {
  const whole = inOneLine(message).replace(/…$/, "");
  const withoutPrefix = whole.replace(/^[\w-]+: /, "");
  if (withoutPrefix === "") return () => false;
  return (text) => {
    const repeated = inOneLine(text);
    if (repeated === "") return false;
    return [whole, withoutPrefix].some(
      (form) => repeated.startsWith(form) || form.startsWith(`${repeated};`),
    );
  };
}
