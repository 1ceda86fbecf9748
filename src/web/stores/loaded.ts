import type { Table } from "@mivo/shared/records/tables";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore, useStoreSelector } from "../hooks/use-store";
import { onAppDataReset } from "./lifecycle";

// How far the page's data is.

const loadedStore = createExternalStore<ReadonlySet<Table>>(new Set());
const staleStore = createExternalStore(false);

/** Whether the record of the first run has been read. The record caches set it, and set it back on a reset. */
export const firstRunKnownStore = createExternalStore(false);

onAppDataReset(() => {
  loadedStore.set(new Set());
  staleStore.set(false);
});

/** The collection's records have been read since the last reset. */
export function markTableLoaded(table: Table): void {
  const loaded = loadedStore.getSnapshot();
  if (!loaded.has(table)) loadedStore.set(new Set([...loaded, table]));
}

export const subscribeLoadedTables = loadedStore.subscribe;

const hasAll = (loaded: ReadonlySet<Table>, tables: readonly Table[]) =>
  tables.every((table) => loaded.has(table));

export const tablesLoaded = (tables: readonly Table[]): boolean => hasAll(loadedStore.getSnapshot(), tables);

export function useTablesLoaded(tables: readonly Table[]): boolean {
  return useStoreSelector(loadedStore, (loaded) => hasAll(loaded, tables));
}

/** The records on screen may be out of date, because the connection to the Runtime is gone. */
export const setStale = staleStore.set;

export function useStale(): boolean {
  return useStore(staleStore);
}
