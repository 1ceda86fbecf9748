import { reportHandledError } from "@mivo/shared/report/handled";
import { waitsForPerson } from "@mivo/shared/runtime/session-work";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useEffect } from "react";
import { guardLazyImport } from "../device/app-updated";
import { useStore } from "../hooks/use-store";
import { getSessionStatus, getSessionStatuses, subscribeSessionStatuses } from "../stores/sessions";
import type { createRequestReader } from "./open-requests";

/** Null until a session asks something: it takes much code to read that, which few starts need. */
export const requestReaderStore = createExternalStore<typeof createRequestReader | null>(null);
const isMissingStore = createExternalStore(false);

export async function loadRequestReader(): Promise<void> {
  if (requestReaderStore.getSnapshot() || isMissingStore.getSnapshot()) return;
  isMissingStore.set(true);
  try {
    const { createRequestReader } = await guardLazyImport(() => import("./open-requests"));
    requestReaderStore.set(createRequestReader);
  } catch (error) {
    // Whatever is asked next tries once more.
    reportHandledError(error, { site: "needs_you.requests" });
  }
  isMissingStore.set(false);
}

const loadIfAsked = (sessionIds: Iterable<string>): void => {
  for (const id of sessionIds) if (waitsForPerson(getSessionStatus(id))) void loadRequestReader();
};

/** Sees to it that the board can tell what sessions ask. True while it cannot, though one does. */
export function useMissingRequests(): boolean {
  useEffect(() => {
    loadIfAsked(getSessionStatuses().keys());
    return subscribeSessionStatuses(loadIfAsked);
  }, []);
  return useStore(isMissingStore);
}
