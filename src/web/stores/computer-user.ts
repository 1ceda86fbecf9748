import { createExternalStore } from "@mivo/shared/stores/external-store";
import { getSessionStatus, subscribeSessionStatuses } from "./sessions";

/** The session whose coworker uses the person's computer just now, or null. There is never more than one. */
export const computerUserStore = createExternalStore<string | null>(null);

subscribeSessionStatuses((ids) => {
  for (const id of ids) {
    const isUser = getSessionStatus(id)?.uses_computer === true;
    if (isUser) computerUserStore.set(id);
    else if (computerUserStore.getSnapshot() === id) computerUserStore.set(null);
  }
});
