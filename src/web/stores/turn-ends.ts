import type { EventOf, SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { logReducer } from "./event-log";

// Where a turn begins and when it is over. "Over" has several meanings, and each has one function here.

/** A message sent to a coworker at rest; one that reaches it at work belongs to the running turn. */
export const beginsTurn = (event: SessionEvent): event is EventOf<"user_message"> =>
  event.type === "user_message" && event.payload.in_turn !== true;

export function isPersonCancel(event: SessionEvent | undefined): boolean {
  return (
    event?.type === "interrupted" && event.payload.reason === "cancel" && event.payload.origin === "person"
  );
}

/** What comes next stands in a turn of its own in the transcript: after an error, the work may go on. */
export const isTurnEnd = (event: SessionEvent | undefined): boolean =>
  event?.type === "done" || isPersonCancel(event);

/** How many turns have ended. */
export const countDones = logReducer(0, (count, event) => (isTurnEnd(event) ? count + 1 : count));

/** The text that was being written gets no further. */
export const stopsWriting = ({ type }: SessionEvent): boolean =>
  type === "done" || type === "error" || type === "interrupted";

/** The message that the coworker worked on is dealt with, well or not. */
export const settlesMessage = (event: SessionEvent): boolean =>
  stopsWriting(event) || event.type === "rate_limited";

/** The AI app itself said how its work came out; an interruption says nothing of that. */
export const tellsOutcome = ({ type }: SessionEvent): boolean =>
  type === "done" || type === "error" || type === "rate_limited";
