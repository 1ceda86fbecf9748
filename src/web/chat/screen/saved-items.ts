import type { Chat } from "@mivo/shared/records/chat";
import type { EventLog } from "../../stores/event-log";
import type {
  HistoryItem,
  SavedTaskItem,
  TranscriptItem,
  TranscriptModel,
  TranscriptSegment,
} from "../transcript/model";
import { turnOfPosition } from "../transcript/turn-places";

type MarkerItem = SavedTaskItem | HistoryItem;

export interface TranscriptWithMarkers {
  readonly model: TranscriptModel;
  /** What shows before each turn; the last list shows behind all of them. Empty for a chat without a record. */
  readonly before: readonly (readonly MarkerItem[])[];
}

interface Marker {
  readonly sessionId: string;
  readonly item: MarkerItem;
  /** The turn behind which a saved task stands when its session is not shown. */
  readonly afterTurn?: number | undefined;
}

type MarkedChat = Pick<Chat, "saved_tasks" | "history_events" | "session_ids" | "coworker_id">;

/** Places the tasks saved from a chat, and the markers of its history, among what the coworker did. */
export function insertSavedTasks(
  model: TranscriptModel,
  chat: MarkedChat | null,
  events: EventLog,
  segments: readonly TranscriptSegment[] | undefined,
): TranscriptWithMarkers {
  if (!chat) return { model, before: [] };
  const markers = markersOf(chat);
  if (markers.length === 0) return { model, before: [] };
  const count = model.turns.length;
  const turns = [...model.turns];
  const before: MarkerItem[][] = Array.from({ length: count + 1 }, () => []);

  for (const { sessionId, item, afterTurn } of markers) {
    const log = segments ? segments.find((segment) => segment.sessionId === sessionId)?.events : events;
    const place = Math.min(afterTurn ?? count, count);
    if (!log) {
      if (item.type === "savedTask") before[place]?.push(item);
      continue;
    }
    // The log has not caught up with the record.
    if (item.type === "history" && item.seq > 0 && (log.at(-1)?.seq ?? 0) < item.seq) continue;
    const position = { session_id: sessionId, after_seq: item.seq };
    const index = turnOfPosition(events, position, segments, model.turns);
    const turn = turns[index];
    if (turn) turns[index] = { ...turn, items: insertItem(turn.items, item) };
    else if (item.type === "savedTask") before[place]?.push(item);
    else {
      const first = segments ? model.turns.findIndex(({ origin }) => origin?.sessionId === sessionId) : 0;
      before[first === -1 ? count : first]?.push(item);
    }
  }
  return { model: { ...model, turns }, before };
}

function insertItem(items: readonly TranscriptItem[], item: MarkerItem): readonly TranscriptItem[] {
  const next = items.findIndex(({ seq }) => seq > item.seq);
  return items.toSpliced(next === -1 ? items.length : next, 0, item);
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
