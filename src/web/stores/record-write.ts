import type { FirstRunUpdate } from "@mivo/shared/records/merge";
import { LOCAL_RECORD_ID } from "@mivo/shared/records/owner-scope";
import type { OwnerRecordStore } from "@mivo/shared/records/owner-store";
import type { SaveOptions, WriteResult } from "@mivo/shared/records/owner-writes";
import type { CachedRecord } from "@mivo/shared/records/record-meta";
import type { Table } from "@mivo/shared/records/tables";
import type { RecordValue } from "@mivo/shared/records/validate";
import { reportHandledError } from "@mivo/shared/report/handled";
import { isReadOnly } from "../ui/read-only";
import { notifyRecordGone } from "./lifecycle";
import {
  beginCollectionRead,
  beginRecordWrite,
  endRecordWrite,
  forgetDeliveredVersion,
  isRemovedDuringWrite,
  isWriteCurrent,
  noteOwnRemoval,
  setDeliveredVersion,
} from "./record-bookkeeping";
import { forgetRecord, refreshRecord } from "./record-reads";
import { ownerRecordStore, storeGeneration } from "./record-session";
import { putCachedRecord, putCachedRecords, recordsErrorStore } from "./records";

type Operation = (store: OwnerRecordStore) => Promise<WriteResult>;

interface WriteOptions {
  /** Leaves the shown error alone when the write fails. */
  readonly quiet?: boolean;
  readonly signal?: AbortSignal | undefined;
}

/**
 * Writes one record. True when the write succeeded: the caches then show it, with what others changed since as far as
 * that is known. Never fails.
 */
export async function runRecordWrite(
  collection: Table,
  id: string,
  operation: Operation,
  apply: (records: readonly CachedRecord[]) => void,
  { quiet = false, signal }: WriteOptions = {},
): Promise<boolean> {
  if (isReadOnly()) return false;
  const store = ownerRecordStore();
  if (!store) {
    recordsErrorStore.set({ code: "unavailable" });
    return false;
  }
  const generation = storeGeneration();
  const mark = beginRecordWrite(collection, id);
  const result = await runSafely(store, operation);
  if (generation !== storeGeneration()) return result.ok;

  const version = result.ok ? (result.version ?? 0) : null;
  const isCurrent = isWriteCurrent(collection, id, mark, version);
  const missedChange = endRecordWrite(collection, id, mark.own, isCurrent);
  const reread = async (isQuiet = false) => {
    const current = ownerRecordStore();
    if (current) await refreshRecord(current, collection, id, isQuiet);
  };
  if (!result.ok) {
    // What others changed was passed over while the write was under way, and a failed one says nothing of it.
    void reread(true);
    if (isCurrent && !quiet && !signal?.aborted) recordsErrorStore.set({ code: "invalid" });
    return false;
  }
  if (!isCurrent && result.version !== undefined && isRemovedDuringWrite(collection, id)) {
    // Removed before or after the write: only reading tells.
    await reread();
    return true;
  }
  if (!signal?.aborted) {
    // The answer to a listing under way may be older than this write.
    beginCollectionRead(collection);
    apply(result.records);
    if (result.deleted) noteOwnRemoval(collection, id);
    if (result.version === undefined) forgetDeliveredVersion(collection, id);
    else setDeliveredVersion(collection, id, result.version);
    recordsErrorStore.set(null);
  }
  if (missedChange) void reread();
  return true;
}

async function runSafely(store: OwnerRecordStore, operation: Operation): Promise<WriteResult> {
  try {
    return await operation(store);
  } catch (error) {
    reportHandledError(error, { site: "data.record-write" });
    return { ok: false, error: "invalid" };
  }
}

export type SaveOutcome = "saved" | "failed" | "forbidden";

/**
 * Saves a record. `base` is the value that the change was made from: what others changed since then is kept.
 * The record is stored under the signed-in account, whatever owner the value names.
 */
export async function saveRecordOutcome<T extends Table>(
  collection: T,
  id: string,
  value: RecordValue<T>,
  base?: RecordValue<T>,
  options: SaveOptions = {},
): Promise<SaveOutcome> {
  let refusal: SaveOutcome = "failed";
  let isDeleted = false;
  const isSaved = await runRecordWrite(
    collection,
    id,
    async (store) => {
      const result = await store.put(collection, id, value, base, options);
      if (!result.ok && result.error === "forbidden") refusal = "forbidden";
      isDeleted = result.ok && result.deleted === true;
      return result;
    },
    (records) => {
      if (isDeleted) forgetRecord(collection, id);
      for (const record of records) {
        putCachedRecord(record);
        if (record.table === "chats" && record.value.archived) notifyRecordGone("chats", record.id);
      }
    },
    { signal: options.readMark?.signal },
  );
  return isSaved && !isDeleted ? "saved" : refusal;
}

/** The same, for whoever only asks whether it was saved. */
export async function saveRecord<T extends Table>(
  collection: T,
  id: string,
  value: RecordValue<T>,
  base?: RecordValue<T>,
  options?: SaveOptions,
): Promise<boolean> {
  return (await saveRecordOutcome(collection, id, value, base, options)) === "saved";
}

/**
 * Makes a change on the record as it is stored, and makes it anew on what others wrote meanwhile. Lists and maps have to be
 * changed this way: `saveRecord` keeps only one of two changes of the same field.
 */
export const changeRecord = <T extends Table>(
  collection: T,
  id: string,
  change: (value: RecordValue<T>) => RecordValue<T>,
  options?: Pick<WriteOptions, "quiet">,
): Promise<boolean> =>
  runRecordWrite(collection, id, (store) => store.change(collection, id, change), putCachedRecords, options);

export const removeRecord = (collection: Table, id: string): Promise<boolean> =>
  runRecordWrite(
    collection,
    id,
    (store) => store.delete(collection, id),
    () => forgetRecord(collection, id),
  );

/** A write in the background: its failure is no news for the person. */
export const writeRecordQuietly = (collection: Table, id: string, operation: Operation): Promise<boolean> =>
  runRecordWrite(collection, id, operation, putCachedRecords, { quiet: true });

export const updateFirstRun = (update: FirstRunUpdate): Promise<boolean> =>
  writeRecordQuietly("first_run", LOCAL_RECORD_ID, (store) => store.updateFirstRun(update));

/** Moves a chat to another session or place, starting from `base`. */
export const saveChatBinding = (
  id: string,
  value: RecordValue<"chats">,
  base: RecordValue<"chats">,
): Promise<boolean> =>
  writeRecordQuietly("chats", id, (store) =>
    store.put("chats", id, value, base, { operation: "chat-binding" }),
  );

export const renameRecord = (collection: Table, id: string, name: string): Promise<boolean> =>
  writeRecordQuietly(collection, id, (store) => store.rename(collection, id, name));
