import type { ReportInfo } from "@mivo/shared/bridge/report-info";
import { reportRequests } from "@mivo/shared/bridge/requests/reports";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { askBridge, bridgeOf } from "../device/bridge";
import { useStore, useStoreSelector } from "../hooks/use-store";

// What the main process tells of this installation, for whoever reports a problem.

const infoStore = createExternalStore<ReportInfo | null>(null);

/** Keeps what is known when there is no answer. */
export async function loadReportInfo(): Promise<void> {
  try {
    infoStore.set(await askBridge(bridgeOf(), reportRequests.reportInfo));
  } catch {
    // Nobody has asked for it yet, so nobody is told.
  }
}

export const forgetReportInfo = (): void => infoStore.set(null);

export const useReportInfo = (): ReportInfo | null => useStore(infoStore);

/** Where none can be sent, nothing asks for a report. */
export const useTakesReports = (): boolean => useStoreSelector(infoStore, (info) => !info?.isOff);
