import { isFormDraftOf } from "@mivo/shared/records/draft";
import { MAX_RECORD_BYTES } from "@mivo/shared/records/envelope";
import { normalizeRecordId } from "@mivo/shared/records/owner-scope";
import { readSettings, type Settings } from "@mivo/shared/records/settings";
import type { Table } from "@mivo/shared/records/tables";
import { type RecordValue, readStored, unknownOf } from "@mivo/shared/records/validate";
import type { JsonValue } from "@mivo/shared/values/json";
import type { Database } from "better-sqlite3";
import type { z } from "zod";
import type { Notices } from "../context";
import { refuse } from "../refusal";
import type { Log } from "../runtime/log";

/** What can be stored. A member that is undefined is left out. */
type Storable = JsonValue | readonly Storable[] | { readonly [name: string]: Storable | undefined };

export interface StoredRecord {
  readonly id: string;
  readonly value: JsonValue;
  readonly version: number;
  readonly created_at: number;
}

/** A record of the application, in the form that this version gives it. */
export interface TableRecord<T extends Table> extends Omit<StoredRecord, "value"> {
  /** Null where this version cannot read the record, as when a newer one wrote it: then it is to stay as it is. */
  readonly value: RecordValue<T> | null;
}

/** A record that this version can read. */
export type KnownRecord<T extends Table> = TableRecord<T> & { readonly value: RecordValue<T> };

/** A collection of the Runtime's own, which no tool reads or writes. */
export type OwnCollection = `_${string}`;

/** A record of such a collection. */
export interface OwnRecord<Value> extends Omit<StoredRecord, "value"> {
  /** Null where this version cannot read the record. */
  readonly value: Value | null;
}

/** Whoever reads one of the Runtime's own says by which schema. */
type NotOwn<Name extends string> = Name extends OwnCollection ? never : Name;

/** What counts of settings is read in a way of its own, and the application alone writes them. */
type RecordTable = Exclude<Table, "settings">;

/** Members that the records must have, with these values. */
type Members<T extends Table> = {
  readonly [Name in keyof RecordValue<T>]?: RecordValue<T>[Name] & (string | null);
};

/** A further record that must still have the given version for a write to be accepted. */
export interface RecordGuard {
  readonly collection: string;
  readonly id: string;
  /** Zero: the record must not exist. */
  readonly if_version: number;
}

interface RecordWrite {
  /** The version that the record must still have; zero: it must not exist. Left out, the write is unconditional. */
  readonly if_version?: number | undefined;
  readonly guards?: readonly RecordGuard[] | undefined;
}

/**
 * The record store. The application's records are read and written as their tables say, the Runtime's own are read by the
 * schema of whoever keeps them, and the rest is JSON. All operations are synchronous, so that reading a record and writing
 * it back needs no guard.
 */
export interface Records {
  /** Null for a record that does not exist. */
  read<T extends RecordTable>(table: T, id: string): TableRecord<T> | null;
  /** What counts of an account's settings, also where a newer version wrote them; null where it has none. */
  settings(scope: string | null | undefined): Settings | null;
  /** The table's records, or those with the given members, in the order of their ids. They may change meanwhile. */
  all<T extends RecordTable>(table: T, members?: Members<T>): Generator<TableRecord<T>, void, undefined>;
  /** Those of them that this version can read. */
  known<T extends RecordTable>(table: T, members?: Members<T>): readonly KnownRecord<T>[];
  /** Refuses as `put` does, and with `invalid_state` where it would replace a record that cannot be read. */
  write<T extends RecordTable>(table: T, id: string, value: RecordValue<T>, write?: RecordWrite): void;
  /** Writes what becomes of the record as it stands, if anything. False where there is none that can be read. */
  change<T extends RecordTable>(
    table: T,
    id: string,
    change: (value: RecordValue<T>) => RecordValue<T>,
  ): boolean;

  /** Null for a record that does not exist. The log tells once of one that cannot be read. */
  own<Value>(collection: OwnCollection, id: string, schema: z.ZodType<Value>): OwnRecord<Value> | null;
  /** Those of the collection that can be read, behind the one named `after`, in the order of their ids. */
  allOwn<Value>(
    collection: OwnCollection,
    schema: z.ZodType<Value>,
    after?: string,
  ): Generator<OwnRecord<Value> & { readonly value: Value }, void, undefined>;

  /** Null for a record that does not exist. */
  get<Name extends string>(collection: NotOwn<Name>, id: string): StoredRecord | null;
  /** The records behind the one named `after`, in the order of their ids. */
  list<Name extends string>(
    collection: NotOwn<Name>,
    page: { readonly limit: number; readonly after?: string | undefined },
  ): StoredRecord[];
  /** Refuses with `record_version_conflict` or `value_too_large`. */
  put(
    collection: string,
    id: string,
    value: Storable,
    write?: RecordWrite,
  ): { readonly version: number; readonly created_at: number };
  /** False for a record that does not exist. Refuses with `record_version_conflict`. */
  remove(collection: string, id: string, write?: RecordWrite): boolean;
}

/** Refuses where this version cannot read the record: then it is to stay as it is. */
export function requireReadable<Place extends { readonly id: string }, Value>(
  record: Place & { readonly value: Value | null },
): Place & { readonly value: Value } {
  const { id, value } = record;
  return {
    ...record,
    value: value ?? refuse("invalid_state", "This version cannot read the record", { id }),
  };
}

type RecordRow = {
  readonly id: string;
  readonly value_json: string;
  readonly version: number;
  readonly created_at: number;
};
/** A removed record leaves its row without a value, so that its versions go on rising if it comes back. */
type Place = { readonly version: number; readonly created_at: number; readonly exists: 0 | 1 };

const PAGE = 500;

/** Each message and answer has a draft of its own: after so long nobody writes to one that was removed. */
const FORGET_DRAFTS_MS = 30 * 86_400_000;

const readRow = ({ value_json, ...row }: RecordRow): StoredRecord => ({
  ...row,
  value: JSON.parse(value_json),
});

/** The record as its table has it; null where it cannot be read. The application knows what belongs to one account by a shorter id. */
const readAs = <T extends Table>(table: T, id: string, value: unknown) =>
  readStored(table, normalizeRecordId(table, id), value);

const recordAs = <T extends Table>(table: T, { value, ...place }: StoredRecord): TableRecord<T> => ({
  ...place,
  value: (readAs(table, place.id, value)?.value as RecordValue<T> | undefined) ?? null,
});

export function createRecords(database: Database, notices: Notices, log: Log, now: () => number): Records {
  database
    .prepare("DELETE FROM app_records WHERE collection = 'drafts' AND value_json IS NULL AND updated_at < ?")
    .run(now() - FORGET_DRAFTS_MS);
  const selectOne = database.prepare<[string, string], RecordRow>(
    "SELECT id, value_json, version, created_at FROM app_records WHERE collection = ? AND id = ? AND value_json IS NOT NULL",
  );
  const selectPage = database.prepare<[string, string, number], RecordRow>(
    "SELECT id, value_json, version, created_at FROM app_records WHERE collection = ? AND id > ? AND value_json IS NOT NULL ORDER BY id LIMIT ?",
  );
  const selectPlace = database.prepare<[string, string], Place>(
    'SELECT version, created_at, value_json IS NOT NULL AS "exists" FROM app_records WHERE collection = ? AND id = ?',
  );
  const selectForms = database
    .prepare<[], string>(
      "SELECT id FROM app_records WHERE collection = 'drafts' AND id > 'form:' AND id < 'form;' AND value_json IS NOT NULL",
    )
    .pluck();
  const write = database.prepare(
    `INSERT INTO app_records (collection, id, version, value_json, updated_at, created_at) VALUES (?, ?, ?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET version = excluded.version, value_json = excluded.value_json,
       updated_at = excluded.updated_at, created_at = excluded.created_at`,
  );

  /** In pages, because nothing can be written while rows are being read. */
  function* inPages(pageAfter: (id: string) => readonly RecordRow[], after = ""): Generator<StoredRecord> {
    for (let last = after, isLast = false; !isLast; ) {
      const page = pageAfter(last);
      for (const row of page) yield readRow(row);
      last = page.at(-1)?.id ?? "";
      isLast = page.length < PAGE;
    }
  }

  const toldUnreadable = new Set<string>();
  function ownAs<Value>(
    collection: OwnCollection,
    { value, ...place }: StoredRecord,
    schema: z.ZodType<Value>,
  ): OwnRecord<Value> {
    const read = schema.safeParse(value);
    if (read.success) return { ...place, value: read.data };
    const name = `${collection} ${place.id}`;
    if (!toldUnreadable.has(name))
      log("warn", "A record cannot be read, and is left out", { collection, id: place.id });
    toldUnreadable.add(name);
    return { ...place, value: null };
  }

  function requireVersion({ collection, id, if_version }: RecordGuard): void {
    const place = selectPlace.get(collection, id);
    const version = place?.exists ? place.version : 0;
    if (version === if_version) return;
    refuse("record_version_conflict", "The record has another version", { collection, id, version });
  }

  function requireVersions(collection: string, id: string, { if_version, guards = [] }: RecordWrite): void {
    if (if_version !== undefined) requireVersion({ collection, id, if_version });
    for (const guard of guards) requireVersion(guard);
  }

  /** Told once the write is stored, which within a larger transaction is only when that one ends. */
  function announce(collection: string, id: string, version: number, created_at: number): void {
    const publish = () => notices.publish({ type: "record", collection, id, version, created_at });
    if (database.inTransaction) queueMicrotask(publish);
    else publish();
  }

  const putNow = database.transaction(
    (collection: string, id: string, json: string, condition: RecordWrite) => {
      requireVersions(collection, id, condition);
      const place = selectPlace.get(collection, id);
      const time = now();
      const version = (place?.version ?? 0) + 1;
      const created_at = place?.exists ? place.created_at : time;
      write.run(collection, id, version, json, time, created_at);
      return { version, created_at };
    },
  );

  const removeNow = database.transaction((collection: string, id: string, condition: RecordWrite) => {
    const place = selectPlace.get(collection, id);
    if (!place?.exists) return null;
    requireVersions(collection, id, condition);
    write.run(collection, id, place.version + 1, null, now(), place.created_at);
    return place;
  });

  function replace<T extends Table>(table: T, id: string, value: RecordValue<T>, condition?: RecordWrite) {
    // Types know nothing of lengths and patterns, and what broke one would be lost to everybody.
    if (!readAs(table, id, value)) throw new Error(`What should stand in ${table}/${id} could not be read`);
    const stored = records.get(table, id);
    const unknown = stored && unknownOf(readAs(table, id, stored.value));
    records.put(table, id, { ...unknown, ...(value as object) } as JsonValue, condition);
  }

  const records: Records = {
    read(table, id) {
      const stored = records.get(table, id);
      return stored && recordAs(table, stored);
    },
    settings: (scope) => readSettings(records.get("settings", scope ?? "")?.value),
    *all(table, members = {}) {
      const named = Object.entries(members).flatMap(([name, value]) => [`$.${name}`, value]);
      const select = database.prepare<(string | null)[], RecordRow>(
        `SELECT id, value_json, version, created_at FROM app_records WHERE collection = ? AND value_json IS NOT NULL
           ${"AND value_json ->> ? IS ? ".repeat(named.length / 2)}AND id > ? ORDER BY id LIMIT ${PAGE}`,
      );
      for (const stored of inPages((after) => select.all(table, ...named, after)))
        yield recordAs(table, stored);
    },
    known: (table, members) =>
      [...records.all(table, members)].flatMap(({ value, ...place }) => (value ? [{ ...place, value }] : [])),
    write(table, id, value, condition) {
      const stored = records.read(table, id);
      if (stored) requireReadable(stored);
      replace(table, id, value, condition);
    },
    change(table, id, change) {
      const value = records.read(table, id)?.value;
      if (!value) return false;
      const next = change(value);
      if (next !== value) replace(table, id, next);
      return true;
    },

    own(collection, id, schema) {
      const row = selectOne.get(collection, id);
      return row ? ownAs(collection, readRow(row), schema) : null;
    },
    *allOwn(collection, schema, after) {
      for (const stored of inPages((last) => selectPage.all(collection, last, PAGE), after)) {
        const { value, ...place } = ownAs(collection, stored, schema);
        if (value !== null) yield { ...place, value };
      }
    },

    get(collection, id) {
      const row = selectOne.get(collection, id);
      return row ? readRow(row) : null;
    },
    list: (collection, { limit, after = "" }) => selectPage.all(collection, after, limit).map(readRow),
    put(collection, id, value, condition = {}) {
      const json = JSON.stringify(value);
      const bytes = Buffer.byteLength(json);
      if (bytes > MAX_RECORD_BYTES) {
        refuse("value_too_large", "The record is too large", { bytes, max_bytes: MAX_RECORD_BYTES });
      }
      const written = putNow.immediate(collection, id, json, condition);
      announce(collection, id, written.version, written.created_at);
      return written;
    },
    remove(collection, id, condition = {}) {
      const removed = removeNow.immediate(collection, id, condition);
      if (!removed) return false;
      announce(collection, id, 0, removed.created_at);
      // What somebody was about to say of it is for nobody any more.
      if (collection !== "drafts")
        for (const form of selectForms.all()) if (isFormDraftOf(form, id)) records.remove("drafts", form);
      return true;
    },
  };
  return records;
}
