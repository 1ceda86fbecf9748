import type { ConnectionResult } from "@mivo/shared/bridge/contract";
import { recordActivity } from "@mivo/shared/report/activity";
import { breadcrumbTime } from "@mivo/shared/report/breadcrumbs";
import { CURRENT_APP_API } from "@mivo/shared/runtime/protocol/app-api";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { isConnection } from "../device/connection";
import { useStore } from "../hooks/use-store";
import { onRuntimeChange } from "./current-runtime";

// How the page is connected to the Runtime, and what that Runtime can do.

const connectionStore = createExternalStore<ConnectionResult | null>(null);
/** The Runtime's app API level: 0 where it states none, null while it is unknown. */
const appApiStore = createExternalStore<number | null>(null);

// Another Runtime may be of another version; its list of AI apps says so.
onRuntimeChange(() => setAppApi(null));

export const getConnectionResult = connectionStore.getSnapshot;

/** Where the Runtime was last reached, or why it was not. */
export function setConnectionResult(result: ConnectionResult | null): void {
  const state = connectionChange(getConnectionResult(), result);
  if (state !== null)
    recordActivity({ timestamp: breadcrumbTime(Date.now()), category: "connection", data: { state } });
  connectionStore.set(result);
}

function connectionChange(before: ConnectionResult | null, next: ConnectionResult | null) {
  const isConnected = isConnection(next);
  if (isConnection(before) === isConnected && (before !== null || next === null)) return null;
  if (!isConnected) return "disconnect";
  return before === null ? "connect" : "reconnect";
}

/** The page tries anew. What it shows of a Runtime that was reached stays meanwhile. */
export function forgetConnectionFailure(): void {
  if (!isConnection(getConnectionResult())) connectionStore.set(null);
}

export function useConnectionResult(): ConnectionResult | null {
  return useStore(connectionStore);
}

export const getAppApi = appApiStore.getSnapshot;

export function setAppApi(level: number | null): void {
  if (level !== getAppApi()) appApiStore.set(level);
}

export function useAppApi(): number | null {
  return useStore(appApiStore);
}

/** Whether a Runtime of this level has all that this version of Mivo is built for. */
export const isCurrentAppApi = (level: number | null): boolean => level !== null && level >= CURRENT_APP_API;

export const hasCurrentAppApi = (): boolean => isCurrentAppApi(getAppApi());

export const useCurrentAppApi = (): boolean => isCurrentAppApi(useAppApi());

/** Whether the Runtime is known to be too old. */
export function useOutdatedRuntime(): boolean {
  const level = useAppApi();
  return level !== null && !isCurrentAppApi(level);
}
