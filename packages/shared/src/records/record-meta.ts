import type { Table } from "./tables";
import type { AppRecord } from "./validate";

/** What the Runtime says about a record beside its value. */
export interface RecordMeta {
  readonly created_at?: number;
  /** Kept for the collections whose writers name the version, and for tasks, whose files change with it. */
  readonly record_version?: number;
}

const since = ({ created_at = Number.POSITIVE_INFINITY }: RecordMeta): number => created_at;

/** The oldest first. Two that are both new have no difference to sort by. */
export const byAge = <Row extends RecordMeta & { readonly id: string }>(one: Row, other: Row): number =>
  since(one) === since(other) ? (one.id < other.id ? -1 : 1) : since(one) - since(other);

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
