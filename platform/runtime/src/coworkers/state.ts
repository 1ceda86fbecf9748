import type { JsonValue } from "@mivo/shared/values/json";
import type { Database } from "better-sqlite3";

export interface StateEntry {
  readonly key: string;
  /** Rises with each write; 0 for what was never written. */
  readonly version: number;
  readonly value: JsonValue;
}

type Row = Omit<StateEntry, "value"> & { readonly value_json: string };
const readRow = ({ value_json, ...row }: Row): StateEntry => ({ ...row, value: JSON.parse(value_json) });

/** The values that sessions share with the Runtime, by the group of the session. */
export function createSharedState(database: Database, now: () => number) {
  const select = database.prepare<[string, string], Row>(
    "SELECT key, version, value_json FROM shared_state WHERE group_id = ? AND key = ?",
  );
  const write = database.prepare<object, { version: number }>(
    `INSERT INTO shared_state (group_id, key, version, value_json, updated_by, updated_at)
     VALUES (@group, @key, 1, @json, @by, @at)
     ON CONFLICT DO UPDATE SET version = version + 1, value_json = excluded.value_json,
       updated_by = excluded.updated_by, updated_at = excluded.updated_at
     RETURNING version`,
  );
  return {
    get(group: string, key: string): StateEntry {
      const row = select.get(group, key);
      return row ? readRow(row) : { key, version: 0, value: null };
    },
    /** Gives the new version. `by`: the session that writes; null for the Runtime. */
    set(group: string, key: string, value: JsonValue, by: string | null): number {
      const json = JSON.stringify(value);
      return write.get({ group, key, json, by, at: now() })?.version ?? 0;
    },
  };
}
