import type { StoredRecord } from "../runtime/protocol/tools/records";
import { reportInvalidRecord } from "./invalid-record";
import { LOCAL_RECORD_ID, normalizeRecordId, type RecordOwner, recordOwner } from "./owner-scope";
import { type CachedRecord, withRecordMeta } from "./record-meta";
import { readSettings } from "./settings";
import type { Table } from "./tables";
import { type AppRecord, validateStored } from "./validate";

/** A valid record with the version under which it is stored. */
export interface Known {
  readonly record: AppRecord;
  readonly version: number;
}

export type KnownRecords = ReturnType<typeof createKnownRecords>;

/** What is of use all the same of a row that breaks its schema. It stays rejected: nothing is written over it. */
function readPart(collection: Table, { id, value }: StoredRecord): CachedRecord | null {
  if (collection !== "settings" || normalizeRecordId(collection, id) !== LOCAL_RECORD_ID) return null;
  const settings = readSettings(value);
  return settings && { table: collection, id: LOCAL_RECORD_ID, value: settings };
}

const keyOf = (collection: Table, storageId: string) => `${collection}\0${storageId}`;

/** What is known of one account's stored records, by the ids under which they are stored. */
export function createKnownRecords(account: RecordOwner | null) {
  let owner = account && recordOwner(account);
  // A write or read that began before its record was dropped, or before another account was selected, is over.
  let generation = 0;
  let selectedAt = 0;
  const resets = new Map<string, number>();
  const records = new Map<string, Known>();
  /** Versions of stored rows that break their schema. */
  const rejected = new Map<string, number>();
  const reported = new Map<string, number>();

  return {
    owner: () => owner,

    select(next: RecordOwner | null): void {
      owner = next && recordOwner(next);
      generation += 1;
      selectedAt = generation;
      resets.clear();
      records.clear();
      rejected.clear();
    },

    /** Drops a record that is gone. */
    reset(collection: Table, storageId: string): void {
      const key = keyOf(collection, storageId);
      generation += 1;
      resets.set(key, generation);
      records.delete(key);
      rejected.delete(key);
    },

    /** Tells whoever begins now whether what they do still matters. */
    begin() {
      const startedAt = generation;
      /** Whether the owner is still the one of the beginning. */
      const selected = () => startedAt >= selectedAt;
      /** Whether the record has not been dropped since the beginning either. */
      const live = (collection: Table, storageId: string) =>
        selected() && startedAt >= (resets.get(keyOf(collection, storageId)) ?? 0);
      return { selected, live };
    },

    get: (collection: Table, storageId: string) => records.get(keyOf(collection, storageId)),
    isRejected: (collection: Table, storageId: string) => rejected.has(keyOf(collection, storageId)),

    /** Keeps what was written or found, unless a newer version is known. */
    keep(collection: Table, storageId: string, known: Known): void {
      const key = keyOf(collection, storageId);
      if (known.version > (rejected.get(key) ?? 0) && known.version >= (records.get(key)?.version ?? 0))
        records.set(key, known);
    },

    /** Checks a stored row; what is known may be newer than an answer that was long under way. */
    accept(collection: Table, row: StoredRecord): CachedRecord | null {
      const key = keyOf(collection, row.id);
      if (row.version <= (rejected.get(key) ?? 0)) return readPart(collection, row);
      const known = records.get(key);
      // What stands under a version never changes, so it was checked when it came first.
      if (known && known.version >= row.version)
        return withRecordMeta(known.record, row.created_at, known.version);
      const id = normalizeRecordId(collection, row.id);
      const record = validateStored(collection, id, row.value);
      if (!record) {
        records.delete(key);
        rejected.set(key, row.version);
        if (reported.get(key) !== row.version) reportInvalidRecord(collection, id, row.value);
        reported.set(key, row.version);
        return readPart(collection, row);
      }
      rejected.delete(key);
      records.set(key, { record, version: row.version });
      return withRecordMeta(record, row.created_at, row.version);
    },
  };
}
