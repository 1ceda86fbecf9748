import type { Table } from "./tables";
import type { AppRecord } from "./validate";

/** What the Runtime says about a record beside its value. */
export interface RecordMeta {
  readonly created_at?: number;
  /** Kept for the collections whose writers name the version. */
  readonly record_version?: number;
}

/** A checked record on its way into a cache. */
export type CachedRecord<T extends Table = Table> = AppRecord<T> & RecordMeta;

export function withRecordMeta(record: AppRecord, created_at?: number, version?: number): CachedRecord {
  const keepsVersion = record.table === "user_tasks" || record.table === "hard_limits";
  return {
    ...record,
    ...(created_at !== undefined && { created_at }),
    ...(keepsVersion && version !== undefined && { record_version: version }),
  };
}
