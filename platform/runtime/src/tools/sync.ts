import { syncTools } from "@mivo/shared/runtime/protocol/tools/sync";
import type { JsonValue } from "@mivo/shared/values/json";
import type { RuntimeContext } from "../context";
import { serveTools } from "./tool";

/** A page ends early when its records grow beyond this, so that no answer holds up the daemon. */
const MAX_PAGE_BYTES = 2 * 1024 * 1024;

interface RecordChange {
  readonly kind: "record";
  readonly change_seq: number;
  readonly collection: string;
  readonly id: string;
  /** Null for a record that is gone. */
  readonly value_json: string | null;
  readonly version: number;
  readonly created_at: number;
}

interface SessionChange {
  readonly kind: "session" | "deleted_session";
  readonly change_seq: number;
  readonly id: string;
  readonly value_json: null;
}

type ChangeRow = RecordChange | SessionChange;

/** Everything that changed behind a place in the store's change sequence, oldest first. */
const CHANGES = `
  SELECT change_seq, 'record' AS kind, collection, id, value_json, version, created_at
    FROM app_records WHERE change_seq > $after AND collection NOT GLOB '_*'
  UNION ALL
  SELECT change_seq, 'session', NULL, id, NULL, NULL, NULL FROM sessions WHERE change_seq > $after
  UNION ALL
  SELECT change_seq, 'deleted_session', NULL, id, NULL, NULL, NULL FROM deleted_sessions WHERE change_seq > $after
  ORDER BY change_seq LIMIT $limit`;

interface StoreState {
  readonly store_id: string;
  readonly change_seq: number;
  readonly compaction_floor: number;
}

export const syncHandlers = serveTools(syncTools, {
  sync: {
    description: "Gives the records and session statuses that changed since a cursor, page by page.",
    run({ since, limit, after }, { context }) {
      const { database } = context;
      const state = database
        .prepare<[], StoreState>("SELECT store_id, change_seq, compaction_floor FROM runtime_meta")
        .get() as StoreState;
      // Deletions that the client has not seen may be forgotten already, or the cursor is another store's.
      const isLost = (cursor: number) => cursor < state.compaction_floor || cursor > state.change_seq;
      const reset = !after && (since === null || since === undefined || isLost(since));
      const [scope, place] = after?.split(":") ?? [reset ? "all" : "changes", reset ? 0 : since];

      const found = database
        .prepare<{ after: number; limit: number }, ChangeRow>(CHANGES)
        .all({ after: Number(place), limit: limit + 1 });
      const page = cutPage(found, limit);
      const last = page.at(-1);
      const isComplete = page.length === found.length || !last;
      // A full listing says what there is; only a list of changes says what is gone.
      const wanted =
        scope === "all"
          ? page.filter(({ kind, value_json }) => kind === "session" || value_json !== null)
          : page;
      return {
        store_id: state.store_id,
        cursor: isComplete ? state.change_seq : last.change_seq,
        reset,
        records: wanted
          .filter((change) => change.kind === "record")
          .map(recordOf)
          .filter(({ value }) => !context.ownership.isOthersValue(value)),
        sessions: sessionsOf(context, wanted),
        deleted_sessions: wanted.filter(({ kind }) => kind === "deleted_session").map(({ id }) => id),
        next: isComplete ? null : `${scope}:${last.change_seq}`,
      };
    },
  },
});

function cutPage(found: readonly ChangeRow[], limit: number): readonly ChangeRow[] {
  let bytes = 0;
  const end = found.findIndex(({ value_json }, index) => {
    bytes += value_json?.length ?? 0;
    return index === limit || (index > 0 && bytes > MAX_PAGE_BYTES);
  });
  return end === -1 ? found : found.slice(0, end);
}

function recordOf({ collection, id, version, value_json, created_at }: RecordChange) {
  const value: JsonValue = value_json === null ? null : JSON.parse(value_json);
  return { collection, id, version, value, created_at };
}

interface HistoryRow {
  readonly id: string;
  readonly last_seq: number;
  readonly truncated_through: number | null;
  readonly ended_at: number | null;
}

function sessionsOf({ database, sessions, ownership }: RuntimeContext, changes: readonly ChangeRow[]) {
  const ids = changes
    .filter(({ kind, id }) => kind === "session" && !ownership.isOthers(id))
    .map(({ id }) => id);
  if (ids.length === 0) return [];
  const histories = database
    .prepare<[string], HistoryRow>(
      `SELECT id, coalesce(seq, 0) AS last_seq, truncated_through, ended_at
         FROM sessions LEFT JOIN session_event_sequences ON session_id = id
        WHERE id IN (SELECT value FROM json_each(?))`,
    )
    .all(JSON.stringify(ids));
  const byId = new Map(histories.map(({ id, ...history }) => [id, history]));
  return sessions.statuses(ids).flatMap((status) => {
    const history = byId.get(status.session_id);
    return history ? [{ ...status, ...history }] : [];
  });
}
