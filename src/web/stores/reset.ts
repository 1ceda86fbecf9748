import { clearToasts, dismissToastsAbout } from "../ui/toasts";
import { onRecordGone, resetAppData, runSafely } from "./lifecycle";
import { resetReadMarks } from "./read-marks";
import { clearRecordBookkeeping } from "./record-bookkeeping";
import { raiseStoreGeneration } from "./record-session";
import { clearRecordCaches } from "./records";
import { clearSavedRecordFlags } from "./saved-records";

onRecordGone((_table, id) => dismissToastsAbout(id));

/**
 * Drops all data of the account that the page has shown. In this order: first whatever is still to be answered
 * becomes void, then the records go, then everything that was derived from them. Never fails.
 */
export function resetAppStores(): void {
  raiseStoreGeneration();
  const steps = [
    resetReadMarks,
    clearSavedRecordFlags,
    clearRecordBookkeeping,
    clearRecordCaches,
    clearToasts,
  ];
  for (const step of steps) runSafely(step, "stores.reset");
  resetAppData();
}
