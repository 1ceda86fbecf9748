import type { Chat } from "@mivo/shared/records/chat";
import type { EventLog } from "../../../stores/event-log";
import type { HistoryItem, SavedTaskItem, TranscriptModel, TranscriptSegment } from "./model";
import { withInserted } from "./session-turns";
import { eventsOfSession, turnOfPosition } from "./turn-places";

type MarkerItem = SavedTaskItem | HistoryItem;

interface TranscriptWithMarkers {
  readonly model: TranscriptModel;
  /** What shows before a turn, by the turn's index; behind the last turn it is their number. */
  readonly before: ReadonlyMap<number, readonly MarkerItem[]>;
}

interface Marker {
  readonly sessionId: string;
  readonly item: MarkerItem;
  /** The turn behind which a saved task stands when its session is not shown. */
  readonly afterTurn?: number | undefined;
}

type MarkedChat = Pick<Chat, "saved_tasks" | "history_events" | "session_ids" | "coworker_id">;

const NOTHING_BEFORE: TranscriptWithMarkers["before"] = new Map();

/** Places the tasks saved from a chat, and the markers of its history, among what the coworker did. */
export function insertSavedTasks(
  model: TranscriptModel,
  chat: MarkedChat | null,
  events: EventLog,
  segments: readonly TranscriptSegment[] | undefined,
): TranscriptWithMarkers {
  const markers = chat ? markersOf(chat) : [];
  if (markers.length === 0) return { model, before: NOTHING_BEFORE };
  const count = model.turns.length;
  const within = new Map<number, MarkerItem[]>();
  const before = new Map<number, MarkerItem[]>();
  for (const { sessionId, item, afterTurn } of markers) {
    const log = eventsOfSession(events, segments, sessionId);
    const isTask = item.type === "savedTask";
    // The log may not have caught up with the record.
    if (!isTask && (!log || (item.seq > 0 && (log.at(-1)?.seq ?? 0) < item.seq))) continue;
    const position = { session_id: sessionId, after_seq: item.seq };
    const turn = log ? turnOfPosition(events, position, segments, model.turns) : -1;
    if (model.turns[turn]) addTo(within, turn, item);
    else if (isTask) addTo(before, Math.min(afterTurn ?? count, count), item);
    else addTo(before, segments ? firstTurnOf(sessionId, model) : 0, item);
  }
  if (within.size === 0) return { model, before };
  const turns = model.turns.slice();
  for (const [index, items] of within) {
    const turn = turns[index];
    if (turn) turns[index] = withInserted(turn, items);
  }
  return { model: { ...model, turns }, before };
}

function addTo(lists: Map<number, MarkerItem[]>, index: number, item: MarkerItem) {
  const list = lists.get(index);
  if (list) list.push(item);
  else lists.set(index, [item]);
}

function firstTurnOf(sessionId: string, { turns }: TranscriptModel): number {
  const first = turns.findIndex(({ origin }) => origin?.sessionId === sessionId);
  return first === -1 ? turns.length : first;
}

function markersOf({ saved_tasks, history_events, session_ids, coworker_id }: MarkedChat): readonly Marker[] {
  const tasks = saved_tasks.map(
    ({ task_id, session_id, after_seq, after_turn }): Marker => ({
      sessionId: session_id,
      item: { type: "savedTask", key: `saved-${task_id}`, taskId: task_id, seq: after_seq },
      afterTurn: after_turn,
    }),
  );
  const history = history_events
    .filter(({ kind }) => kind !== "model_changed")
    .map(
      (event, index): Marker => ({
        sessionId: event.session_id,
        item: {
          type: "history",
          key: `history-${index}`,
          seq: event.after_seq,
          event,
          coworkerId: coworker_id,
        },
      }),
    );
  return [...tasks, ...history].sort(
    (a, b) => session_ids.indexOf(a.sessionId) - session_ids.indexOf(b.sessionId) || a.item.seq - b.item.seq,
  );
}
