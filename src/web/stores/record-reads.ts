import type { OwnerRecordStore } from "@mivo/shared/records/owner-store";
import type { Table } from "@mivo/shared/records/tables";
import { notifyRecordGone } from "./lifecycle";
import { markTableLoaded, tablesLoaded } from "./loaded";
import {
  beginCollectionRead,
  beginRecordRead,
  clearDeliveredVersions,
  collectionReadGeneration,
  forgetDeliveredVersion,
  hasPendingWrite,
  isReadCurrent,
  pendingWriteEnd,
  setDeliveredVersion,
} from "./record-bookkeeping";
import { ownerRecordStore, storeGeneration } from "./record-session";
import {
  findChat,
  putCachedRecord,
  recordsErrorStore,
  removeCachedRecord,
  replaceCollection,
  unreadableStore,
} from "./records";
import { withHelpers } from "./session-parents";
import { forgetSessionsEverywhere } from "./sessions";

type ListOutcome =
  | { readonly state: "loaded" }
  | { readonly state: "failed"; readonly diagnostic: string | undefined }
  /** The page has turned to another account or connection. */
  | { readonly state: "dropped" };

const listings = new Map<
  Table,
  { readonly store: OwnerRecordStore; readonly outcome: Promise<ListOutcome> }
>();

/**
 * Fills the collection's cache with what the Runtime holds from now on. A listing that already runs is joined and
 * begins again, so that nothing older than this call is shown.
 */
export function listCollection(store: OwnerRecordStore, collection: Table): Promise<ListOutcome> {
  beginCollectionRead(collection);
  const running = listings.get(collection);
  if (running?.store === store) return running.outcome;
  const outcome = listUntilCurrent(store, collection).finally(() => {
    if (listings.get(collection)?.outcome === outcome) listings.delete(collection);
  });
  listings.set(collection, { store, outcome });
  return outcome;
}

export const isCurrentRead = (generation: number, collection: Table, read: number): boolean =>
  generation === storeGeneration() && read === collectionReadGeneration(collection);

async function listUntilCurrent(store: OwnerRecordStore, collection: Table): Promise<ListOutcome> {
  const generation = storeGeneration();
  while (true) {
    const read = collectionReadGeneration(collection);
    const result = await store.list(collection);
    if (generation !== storeGeneration() || store !== ownerRecordStore()) return { state: "dropped" };
    if (!result.ok) return { state: "failed", diagnostic: result.diagnostic };
    // A write or another listing that began meanwhile knows better.
    if (!isCurrentRead(generation, collection, read)) continue;
    replaceCollection(collection, result.records);
    if (result.unreadable) unreadableStore.set(new Set([...unreadableStore.getSnapshot(), collection]));
    clearDeliveredVersions();
    markTableLoaded(collection);
    return { state: "loaded" };
  }
}

/** The records whose answer is awaited, which is judged by what is told of them until it comes. */
const underway = new Map<string, OwnerRecordStore>();

/** Whether the record is being read in a way that takes in a change told of just now. */
export const isBeingRead = (store: OwnerRecordStore, collection: Table, id: string): boolean =>
  underway.get(`${collection}\0${id}`) === store;

async function readOne(store: OwnerRecordStore, collection: Table, id: string) {
  const key = `${collection}\0${id}`;
  underway.set(key, store);
  try {
    return await store.get(collection, id);
  } finally {
    underway.delete(key);
  }
}

/**
 * Brings the cache up to date with one record, or with its collection where that has not been listed yet. A quiet
 * read leaves the shown error as it is.
 */
export async function refreshRecord(
  store: OwnerRecordStore,
  collection: Table,
  id: string,
  quiet = false,
): Promise<void> {
  const generation = storeGeneration();
  while (generation === storeGeneration() && store === ownerRecordStore()) {
    if (hasPendingWrite(collection, id)) {
      await pendingWriteEnd(collection, id);
      continue;
    }
    if (listings.has(collection) || !tablesLoaded([collection])) {
      // What is listed from the page's own copy has to know of the change first.
      await store.get(collection, id);
      if (generation !== storeGeneration() || store !== ownerRecordStore()) return;
      const outcome = await listCollection(store, collection);
      if (!quiet) showOutcome(outcome);
      return;
    }
    const read = collectionReadGeneration(collection);
    const mark = beginRecordRead(collection, id);
    const result = await readOne(store, collection, id);
    const version = result.ok ? result.version : undefined;
    // Something crossed the answer, which may be older than that.
    if (!isCurrentRead(generation, collection, read) || !isReadCurrent(collection, id, mark, version))
      continue;
    if (!result.ok) {
      if (!quiet) showOutcome({ state: "failed", diagnostic: result.diagnostic });
      return;
    }
    const [record] = result.records;
    if (record) {
      putCachedRecord(record);
      setDeliveredVersion(collection, id, version ?? 0);
    } else {
      forgetDeliveredVersion(collection, id);
      forgetRecord(collection, id);
    }
    if (!quiet) recordsErrorStore.set(null);
    return;
  }
}

/** Takes a record that is gone out of everything that knows it. */
export function forgetRecord(collection: Table, id: string): void {
  // Another window may have removed a chat that this one shows.
  const sessions = collection === "chats" ? withHelpers(findChat(id)?.value.session_ids ?? []) : [];
  removeCachedRecord(collection, id);
  notifyRecordGone(collection, id);
  forgetSessionsEverywhere(sessions);
}

function showOutcome(outcome: ListOutcome): void {
  if (outcome.state === "loaded") recordsErrorStore.set(null);
  if (outcome.state !== "failed") return;
  const { diagnostic: details } = outcome;
  recordsErrorStore.set({ code: "invalid", ...(details !== undefined && { details }) });
}
