import { TABLES } from "@mivo/shared/records/tables";
import { isConnection } from "../device/connection";
import { hasMacPermissions, openFirstRunStep } from "../first-run/steps";
import { isCopyRoute } from "../router/hashes";
import { useRoute } from "../router/router";
import { useRelayWaitSeconds } from "../runtime/relay-waits";
import { useConnectionResult, useOutdatedRuntime } from "../stores/connection";
import { useTablesLoaded } from "../stores/loaded";
import { useFirstRun, useFirstRunKnown, useFirstRunMerged, useRecordsError } from "../stores/records";
import { useLocalCopyPainted } from "../sync/local-copy-sync";
import { useReadOnly } from "../ui/read-only";
import { isInstallingUpdate, useDesktopUpdate } from "../updates/desktop-update";
import { type AppData, type AppState, appData } from "./app-screen";
import { unreachableCode } from "./unreachable";

type ConnectionState = Pick<AppState, "connected" | "unreachable" | "outdated">;

function useConnectionState(): ConnectionState {
  const result = useConnectionResult();
  const isInstalling = isInstallingUpdate(useDesktopUpdate());
  const showsLocalCopy = useReadOnly();
  const outdated = useOutdatedRuntime();
  const hasSavedRecords = useLocalCopyPainted();
  const isThroughFirstRun = useFirstRun().step === "done";
  if (showsLocalCopy) return { connected: true, unreachable: null, outdated };
  // The Runtime goes down with the application that is being replaced.
  if (isInstalling) return { connected: false, unreachable: null, outdated };
  if (result === null)
    return { connected: hasSavedRecords && isThroughFirstRun, unreachable: null, outdated };
  if (isConnection(result)) return { connected: true, unreachable: null, outdated };
  return { connected: false, unreachable: unreachableCode(result), outdated };
}

/** Whether the person's records allow to show the app. */
function useFirstRunGate(connected: boolean): AppData {
  const state = {
    connected,
    step: useFirstRun().step,
    firstRunKnown: useFirstRunKnown(),
    firstRunEarly: useFirstRunMerged(),
    allLoaded: useTablesLoaded(TABLES),
    error: useRecordsError(),
  };
  return appData(state, openFirstRunStep(state.step, hasMacPermissions()));
}

/** Until the app can be shown, a wait that the relay asked for counts as an outage. */
function useAppLayout(connected: boolean): AppData {
  const data = useFirstRunGate(connected);
  const isHeldByRelay = useRelayWaitSeconds() !== null;
  return isHeldByRelay && !data.showApp ? { ...data, failure: { code: "reconnecting" } } : data;
}

export function useShellState(): AppState {
  const connection = useConnectionState();
  const { name } = useRoute();
  const copyBoard = isCopyRoute(name) ? name : null;
  return { ...connection, ...useAppLayout(connection.connected), copyBoard };
}
