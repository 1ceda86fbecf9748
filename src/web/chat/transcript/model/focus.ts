import type { TranscriptTurn } from "./model";
import { anchoredTurn, eventsOfSession, type TranscriptSource } from "./turn-places";

/** What of a transcript a search or a link leads to. */
export interface TranscriptFocus {
  /** The turn's place. */
  readonly focusTurn?: number;
  /** Another text for each place that somebody is led to. */
  readonly focusNavigation?: string;
  /** The message, where it is one. */
  readonly focusSeq?: number;
  readonly searchQuery?: string | undefined;
}

export function transcriptFocus(
  { events, segments }: TranscriptSource,
  turns: readonly TranscriptTurn[],
  seq: number | undefined,
  sessionId: string,
  searchQuery?: string,
): TranscriptFocus {
  if (seq === undefined) return {};
  const turn = anchoredTurn(events, seq, sessionId, segments, turns);
  const own = eventsOfSession(events, segments, sessionId);
  const event = own?.findLast((each) => each.seq <= seq);
  const isMessage = event?.seq === seq && (event.type === "text" || event.type === "user_message");
  return {
    ...(turn !== -1 && { focusTurn: turn }),
    focusNavigation: JSON.stringify([sessionId, seq, searchQuery]),
    ...(isMessage && { focusSeq: seq }),
    searchQuery,
  };
}
