import { createExternalStore } from "@mivo/shared/stores/external-store";

// Until the Runtime answers, a page that keeps a copy of the records shows that one.

/** Whether records of the saved copy are on screen. */
export const savedRecordsShownStore = createExternalStore(false);
let liveShown = false;

export const liveRecordsShown = (): boolean => liveShown;

/** From now on the saved copy is not painted over what the Runtime gave. */
export function markLiveRecordsShown(): void {
  liveShown = true;
  savedRecordsShownStore.set(false);
}

export function clearSavedRecordFlags(): void {
  liveShown = false;
  savedRecordsShownStore.set(false);
}
