import type { OwnerRecordStore } from "@mivo/shared/records/owner-store";
import type { Table } from "@mivo/shared/records/tables";
import { markTableLoaded, tablesLoaded } from "./loaded";
import {
  beginCollectionRead,
  clearDeliveredVersions,
  collectionReadGeneration,
  forgetDeliveredVersion,
  recordChangeCount,
  remoteVersionDuringWrite,
  setDeliveredVersion,
} from "./record-bookkeeping";
import { ownerRecordStore, storeGeneration } from "./record-session";
import { putCachedRecord, recordsErrorStore, removeCachedRecord, replaceCollection } from "./records";

export type ListOutcome =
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
    markTableLoaded(collection);
    return { state: "loaded" };
  }
}

function showFailure(details: string | undefined): void {
  recordsErrorStore.set({ code: "invalid", ...(details !== undefined && { details }) });
}

/** Brings the cache up to date with one record, or with its collection where that has not been listed yet. */
export async function refreshRecord(store: OwnerRecordStore, collection: Table, id: string): Promise<void> {
  if (listings.has(collection) || !tablesLoaded([collection])) {
    const outcome = await listCollection(store, collection);
    if (outcome.state === "failed") showFailure(outcome.diagnostic);
    if (outcome.state !== "loaded") return;
    clearDeliveredVersions();
    recordsErrorStore.set(null);
    return;
  }
  const generation = storeGeneration();
  const read = collectionReadGeneration(collection);
  const changes = recordChangeCount(collection, id);
  const version = remoteVersionDuringWrite(collection, id);
  const result = await store.get(collection, id);
  if (!isCurrentRead(generation, collection, read) || changes !== recordChangeCount(collection, id)) return;
  if (!result.ok) {
    showFailure(result.diagnostic);
    return;
  }
  const [record] = result.records;
  if (record) {
    putCachedRecord(record);
    setDeliveredVersion(collection, id, version);
  } else {
    removeCachedRecord(collection, id);
    forgetDeliveredVersion(collection, id);
  }
  recordsErrorStore.set(null);
}

/** Called after a write of which it is unclear what the cache shows. */
export function rereadAfterWrite(
  store: OwnerRecordStore,
  collection: Table,
  id: string,
  generation: number,
): void {
  if (generation === storeGeneration()) void refreshRecord(store, collection, id);
}
