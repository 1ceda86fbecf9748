import type { Table } from "./tables";
import type { AppRecord } from "./validate";

/** What the Runtime says about a record beside its value. */
export interface RecordMeta {
  readonly created_at?: number;
  /** Kept for the collections whose writers name the version, and for tasks, whose files change with it. */
  readonly record_version?: number;
}

/** A checked record on its way into a cache. */
export type CachedRecord<T extends Table = Table> = AppRecord<T> & RecordMeta;

const VERSIONED: ReadonlySet<Table> = new Set(["user_tasks", "hard_limits", "trained_tasks"]);

export function withRecordMeta(record: AppRecord, created_at?: number, version?: number): CachedRecord {
  const keepsVersion = VERSIONED.has(record.table);
  return {
    ...record,
    ...(created_at !== undefined && { created_at }),
    ...(keepsVersion && version !== undefined && { record_version: version }),
  };
}
