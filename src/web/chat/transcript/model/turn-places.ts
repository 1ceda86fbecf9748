import type { HistoryEvent } from "@mivo/shared/records/chat";
import type { EventLog } from "../../../stores/event-log";
import type { HistoryPosition, TranscriptSegment, TranscriptTurn } from "./model";
import { readSession, type Turn } from "./turns";

// Where among a transcript's turns something stands that is known by an event's number.

/** The turn that was at work at this event, or last before it; -1: none. */
export function turnOfSeq(events: EventLog, seq: number): number {
  let index = countUpTo(events, seq) - 1;
  while (events.at(index)?.type === "done" && index >= 0) index -= 1;
  const last = index < 0 ? undefined : events.at(index);
  return last ? readSession(events).turns.findLastIndex((turn) => firstSeq(turn) <= last.seq) : -1;
}

const firstSeq = ({ events }: Turn): number => events.at(0)?.seq ?? 0;

/** How many events the log holds up to this number. */
function countUpTo(events: EventLog, seq: number): number {
  let low = 0;
  let high = events.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if ((events.at(middle)?.seq ?? 0) <= seq) low = middle + 1;
    else high = middle;
  }
  return low;
}

/**
 * The first turn that began after the event, or the number of turns. Null: the log does not reach as far yet; -1:
 * it begins later.
 */
export function turnAfterSeq(events: EventLog, seq: number): number | null {
  const first = events.at(0);
  const last = events.at(-1);
  if (!first || !last || last.seq < seq) return null;
  if (first.seq > seq + 1) return -1;
  const { turns } = readSession(events);
  const next = turns.findIndex((turn) => {
    const opener = turn.notes.find(
      (event) => event.type === "user_message" && !event.payload.in_turn && !event.payload.sender_session_id,
    );
    return (opener?.seq ?? firstSeq(turn)) > seq;
  });
  return next === -1 ? turns.length : next;
}

export interface TranscriptSource {
  readonly events: EventLog;
  readonly segments?: readonly TranscriptSegment[] | undefined;
}

/** The turn before which the chat tells of another model; -1: it does not show. */
export function modelChangeTurn(
  { session_id, after_seq, turn }: Extract<HistoryEvent, { readonly kind: "model_changed" }>,
  { events, segments }: TranscriptSource,
  turns: readonly TranscriptTurn[],
): number {
  const own = segments?.find(({ sessionId }) => sessionId === session_id)?.events ?? events;
  const position = turnAfterSeq(own, after_seq) ?? turn;
  if (position < 0) return -1;
  const base = Math.max(
    turns.findIndex(({ origin }) => origin?.sessionId === session_id),
    0,
  );
  return Math.min(turns.length, base + position);
}

/** What one of a chat's sessions says. A chat of one session has no segments. */
export const eventsOfSession = (
  events: EventLog,
  segments: readonly TranscriptSegment[] | undefined,
  sessionId: string,
): EventLog | undefined =>
  segments ? segments.find((segment) => segment.sessionId === sessionId)?.events : events;

/** The turn that holds the event with this very number; -1: none. */
export function anchoredTurn(
  events: EventLog,
  seq: number,
  sessionId: string,
  segments: readonly TranscriptSegment[] | undefined,
  turns: readonly TranscriptTurn[],
): number {
  const own = eventsOfSession(events, segments, sessionId);
  if (!own || own.at(countUpTo(own, seq) - 1)?.seq !== seq) return -1;
  const turn = turnOfSeq(own, seq);
  if (!segments) return turn;
  return turns.findIndex(({ origin }) => origin?.sessionId === sessionId && origin.turn === turn + 1);
}

/** The same for a marker of the chat's record. */
export const turnOfPosition = (
  events: EventLog,
  { session_id, after_seq }: HistoryPosition,
  segments: readonly TranscriptSegment[] | undefined,
  turns: readonly TranscriptTurn[],
): number => anchoredTurn(events, after_seq, session_id, segments, turns);
