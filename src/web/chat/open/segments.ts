import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { HistorySegment } from "@mivo/shared/runtime/protocol/tools/continuation";
import { sameElements } from "@mivo/shared/values/equality";
import { continuesLog, EMPTY_LOG, type EventLog, mergeEvents } from "../../stores/event-log";
import type { EngineSwitch, TranscriptSegment } from "../transcript/model/model";
import { keepFields } from "../transcript/model/remember";

// The sessions of one chat, as parts of one history.

/** One session of a chat, in the order in which they carried it. */
export interface ChatSession {
  readonly sessionId: string;
  readonly harness: string;
  readonly log: EventLog;
  readonly isActive: boolean;
  /** Which part of the session the chat's history counts. */
  readonly part: HistorySegment | undefined;
  readonly switch: EngineSwitch | undefined;
  readonly place: TranscriptSegment["place"] | undefined;
}

export interface JoinedSegments {
  readonly segments: readonly TranscriptSegment[];
  /** The events of all segments. */
  readonly events: EventLog;
}

/** Joins a chat's sessions again and again. What did not change stays the same objects. */
export function segmentJoiner(): (sessions: readonly ChatSession[]) => JoinedSegments {
  let filters = new Map<string, ReturnType<typeof createLogFilter>>();
  let last: JoinedSegments = { segments: [], events: EMPTY_LOG };
  return (sessions) => {
    filters = new Map(
      sessions.map(({ sessionId }) => [sessionId, filters.get(sessionId) ?? createLogFilter()]),
    );
    const segments = sessions.map((session, index): TranscriptSegment => {
      const events = filters.get(session.sessionId)?.(session, index > 0) ?? session.log;
      const { sessionId, harness, place } = session;
      const segment = {
        sessionId,
        harness,
        events,
        ...(session.switch && { switch: session.switch }),
        ...(place && { place }),
      };
      const earlier = last.segments[index];
      return earlier?.events === events ? keepFields(earlier, segment) : segment;
    });
    if (!sameElements(segments, last.segments))
      last = { segments, events: joinLogs(segments.map(({ events }) => events)) };
    return last;
  };
}

/** Leaves out what belongs to the move between sessions; of a log that grew, only the new events are looked at. */
function createLogFilter() {
  let source = EMPTY_LOG;
  let filtered = EMPTY_LOG;
  let rule = "";
  return ({ log, part, isActive }: ChatSession, isLater: boolean): EventLog => {
    if (!part && !isLater) return log;
    const keeps = (event: SessionEvent) => {
      // A later session only starts with a message where that carries the work over.
      if (isLater && event.type === "user_message" && event.payload.source === "spawn") return false;
      return !part || (event.seq !== part.opener_seq && (isActive || event.seq <= part.through_seq));
    };
    const nextRule = part ? `${part.opener_seq} ${isActive || part.through_seq}` : "";
    const grew = rule === nextRule && source.length > 0 && (log === source || continuesLog(log, source));
    const added = log.slice(grew ? source.length : 0).filter(keeps);
    filtered = mergeEvents(grew ? filtered : EMPTY_LOG, added).log;
    source = log;
    rule = nextRule;
    return filtered;
  };
}

/** Several logs read as one, without copying them. */
function joinLogs(logs: readonly EventLog[]): EventLog {
  const length = logs.reduce((sum, log) => sum + log.length, 0);
  const all = () => logs.flatMap((log) => log.slice());
  return {
    length,
    at(index) {
      let place = index < 0 ? length + index : index;
      if (place < 0) return undefined;
      for (const log of logs) {
        if (place < log.length) return log.at(place);
        place -= log.length;
      }
      return undefined;
    },
    slice: (start, end) => all().slice(start, end),
    findLast(test) {
      for (const log of logs.toReversed()) {
        const found = log.findLast(test);
        if (found) return found;
      }
      return undefined;
    },
    [Symbol.iterator]: () => all()[Symbol.iterator](),
  };
}
