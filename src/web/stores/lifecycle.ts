import type { Table } from "@mivo/shared/records/tables";
import { reportHandledError } from "@mivo/shared/report/handled";

type GoneListener = (table: Table, id: string) => void;

const resetListeners = new Set<() => void>();
const goneListeners = new Set<GoneListener>();

/** Every cache of the signed-in person's data registers here how it is emptied. */
export function onAppDataReset(reset: () => void): () => void {
  resetListeners.add(reset);
  return () => {
    resetListeners.delete(reset);
  };
}

/** Empties every cache, for the data of another account or of another connection. */
export function resetAppData(): void {
  for (const reset of resetListeners) runSafely(reset, "stores.reset");
}

/** Hears of every removed record, for as long as the page lives. */
export function onRecordGone(listener: GoneListener): void {
  goneListeners.add(listener);
}

export function notifyRecordGone(table: Table, id: string): void {
  for (const listener of goneListeners) runSafely(() => listener(table, id), "stores.record_gone");
}

/** Reports a fault and goes on: one cache must not leave a person's data in those after it. */
export function runSafely(action: () => void, site: string): void {
  try {
    action();
  } catch (error) {
    reportHandledError(error, { site });
  }
}
