import type { ConnectionResult } from "@mivo/shared/bridge/contract";
import { windowRequests } from "@mivo/shared/bridge/requests/window";
import { LOCAL_RECORD_ID } from "@mivo/shared/records/owner-scope";
import type { Settings } from "@mivo/shared/records/settings";
import type { TrainedTask } from "@mivo/shared/records/trained-task";
import { reportHandledError } from "@mivo/shared/report/handled";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useEffect, useMemo, useRef } from "react";
import { askBridge, bridgeOf, featureOff } from "../device/bridge";
import { isConnection } from "../device/connection";
import { useStore, useStoreSelector } from "../hooks/use-store";
import { useI18n } from "../i18n/use-i18n";
import { getConnectionResult, useConnectionResult } from "../stores/connection";
import { onAppDataReset } from "../stores/lifecycle";
import { useTablesLoaded } from "../stores/loaded";
import { saveRecord } from "../stores/record-write";
import {
  getSettings,
  settingsStore,
  trainedTasksStore,
  useSettings,
  useSettingsLoaded,
} from "../stores/records";
import { ConfirmDialog } from "../ui/dialog";
import { useReadOnly } from "../ui/read-only";
import { toggleErrorToast } from "../ui/toasts";
import { useIsWriting } from "../ui/writing";

// Scheduled tasks run only while Mivo is open, so it can start with the computer.

export const saveStartAtLogin = (settings: Settings, value: boolean): Promise<boolean> =>
  saveRecord("settings", LOCAL_RECORD_ID, { ...settings, start_at_login: value }, settings);

/** Whether this computer does not do what the person's settings say. */
const loginItemFailedStore = createExternalStore(false);
export const useLoginItemFailed = (): boolean => useStore(loginItemFailedStore);

/** Has this computer start Mivo at login, or not. The person hears of it when that could not be arranged. */
export async function applyLoginItem(openAtLogin: boolean): Promise<void> {
  const isDone = await askBridge(bridgeOf(), windowRequests.setLoginItem, { openAtLogin }).then(
    () => true,
    (error: unknown) => {
      reportHandledError(error, { site: "shell.login-item" });
      return false;
    },
  );
  loginItemFailedStore.set(!isDone);
  toggleErrorToast(
    isDone,
    { key: openAtLogin ? "skills.login.notOn" : "skills.login.notOff" },
    {
      key: "login-item",
      detail: { key: "skills.login.failed" },
      retry: () => void applyLoginItem(getSettings().start_at_login),
    },
  );
}

/** Has the computer start Mivo at login, or not, as the person's settings say on each of their computers. */
export function useLoginItemSync(): void {
  const isKnown = useSettingsLoaded();
  const openAtLogin = useStoreSelector(settingsStore, (settings) => settings?.start_at_login ?? false);
  const sent = useRef<boolean | null>(null);
  useEffect(() => {
    if (!isKnown || openAtLogin === sent.current || featureOff("loginItem")) return;
    sent.current = openAtLogin;
    void applyLoginItem(openAtLogin);
  }, [isKnown, openAtLogin]);
}

/** The computer that tasks run on, where the page is shown elsewhere; null on the computer itself. */
function remoteComputer(connection: ConnectionResult | null) {
  return featureOff("loginItem") && isConnection(connection) ? (connection.computer ?? null) : null;
}

/** For which computer the person is asked; null while they are not. */
const offerStore = createExternalStore<{ readonly computerId: string | undefined } | null>(null);
onAppDataReset(() => offerStore.set(null));
const offer = () => offerStore.set({ computerId: remoteComputer(getConnectionResult())?.id });

/** Asks the person whether Mivo shall start at login; null where there is nothing to ask. */
export function useLoginPromptTrigger(): (() => void) | null {
  const { start_at_login } = useSettings();
  const readOnly = useReadOnly();
  return start_at_login || readOnly ? null : offer;
}

export function StartAtLoginPrompt() {
  const { text } = useI18n();
  const offered = useStore(offerStore);
  const remote = remoteComputer(useConnectionResult());
  const canAsk = useLoginPromptTrigger() !== null && offered?.computerId === remote?.id;
  useEffect(() => {
    if (!canAsk) offerStore.set(null);
  }, [canAsk]);
  const isWriting = useIsWriting();
  const close = () => offerStore.set(null);
  const values = { computer: remote?.name ?? "" };
  const isRemote = featureOff("loginItem");
  return (
    <ConfirmDialog
      open={offered !== null && canAsk && !isWriting}
      title={isRemote ? text("skills.login.remoteTitle", values) : text("skills.login.title")}
      body={isRemote ? text("skills.login.remoteBody", values) : text("skills.login.body")}
      cancelLabel={text("skills.login.decline")}
      cancelTrack="skills.login.decline"
      confirmLabel={text("skills.login.accept")}
      confirmTrack="skills.login.accept"
      onCancel={close}
      onConfirm={() => {
        close();
        void saveStartAtLogin(getSettings(), true);
      }}
    />
  );
}

/** What a coworker's schedules do that are not paused, one text each. */
export const activeSchedules = (
  tasks: readonly { readonly id: string; readonly value: TrainedTask }[],
  coworkerId: string,
): readonly string[] =>
  tasks
    .filter(({ value }) => value.coworker_id === coworkerId)
    .flatMap(({ id, value }) =>
      value.schedules
        .filter(({ paused }) => !paused)
        .map(({ project_id, folder, cron, label }) => JSON.stringify([id, project_id, folder, cron, label])),
    );

/** Asks once the coworker has a schedule that it did not have before. */
export function ScheduleLoginWatcher({ coworkerId }: { readonly coworkerId: string }) {
  const ask = useLoginPromptTrigger();
  const isLoaded = useTablesLoaded(["trained_tasks"]);
  const tasks = useStore(trainedTasksStore);
  const schedules = useMemo(() => activeSchedules(tasks, coworkerId), [tasks, coworkerId]);
  const before = useRef<{ readonly coworkerId: string; readonly schedules: readonly string[] } | null>(null);
  useEffect(() => {
    const known = before.current?.coworkerId === coworkerId ? before.current.schedules : null;
    if (isLoaded && known && schedules.some((schedule) => !known.includes(schedule))) ask?.();
    before.current = isLoaded ? { coworkerId, schedules } : null;
  }, [ask, isLoaded, coworkerId, schedules]);
  return null;
}
