/*
 * Keeps the updater's last known status in one store, together with whether a requested step is
 * running, and raises a toast for failures. Statuses arrive as pushes from the main process or as
 * answers to a question or request from the page. A counter of pushes tells whether an answer was
 * overtaken on its way, in which case its status is dropped. The retry button of a toast leads
 * back into performUpdate.
 */
import type { UpdateStatus, UpdateStep } from "@mivo/shared/bridge/contract";
import { reportHandledError } from "@mivo/shared/report/handled";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { bridgeOf } from "../device/bridge";
import { useStore } from "../hooks/use-store";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { dismissToast, pushToast } from "../ui/toasts";
import {
  acceptUpdateStatus,
  localUpdateFailure,
  readUpdateStatus,
  type UpdateFailure,
} from "./update-status";

export type UpdateAction = NonNullable<UpdateStep>;

interface DesktopUpdate {
  readonly status: UpdateStatus;
  /** Something that the person asked for is under way. */
  readonly pending: boolean;
}

const updateStore = createExternalStore<DesktopUpdate>({ status: { state: "disabled" }, pending: false });

/** Rises with each status that the main process sends by itself, which is newer than any answer under way. */
let pushes = 0;
/**
 * Stays set after the toast is dismissed, so that the same failure arriving again is still
 * recognised.
 */
let lastNotified: { readonly failureId: number; readonly toast: number } | null = null;

export const getDesktopUpdate = updateStore.getSnapshot;
export const useDesktopUpdate = (): DesktopUpdate => useStore(updateStore);

export const isInstallingUpdate = ({ status }: DesktopUpdate): boolean => status.state === "ready";

/**
 * Leaving out pending ends the running step. A status other than "failed" also takes away the last
 * failure toast.
 */
function show(status: UpdateStatus, pending = false) {
  updateStore.set({ status, pending });
  if (status.state === "failed") notifyFailure(status);
  else if (lastNotified) dismissToast(lastNotified.toast);
}

function updateFailureDetail({ stage, cause }: UpdateFailure): MessageKey {
  // An install failure with a specific cause gets its own text; without a cause, or with "other",
  // it falls back to the general text of the stage.
  return stage === "install" && cause && cause !== "other"
    ? `updateReady.failed.install.${cause}.detail`
    : `updateReady.failed.${stage}.detail`;
}

/** A failure that leaves the person a download is told where that stands. */
function notifyFailure(failure: UpdateFailure) {
  const { stage, failureId, downloadUrl } = failure;
  if (downloadUrl !== undefined || failureId === lastNotified?.failureId) return;
  const toast = pushToast({
    key: "update",
    tone: "error",
    title: { key: `updateReady.failed.${stage}.title` },
    detail: { key: updateFailureDetail(failure) },
    action: { label: "updateReady.retry", onClick: () => void performUpdate(stage) },
    report: true,
    availableReadOnly: true,
  });
  lastNotified = { failureId, toast };
}

/**
 * A manual status ends a step unless its attempt is "installing"; states such as "available" leave
 * the step running.
 */
const isOver = (status: UpdateStatus) =>
  status.state === "failed" || (status.state === "manual" && status.attempt !== "installing");

/** Follows the updater for as long as the page lives. */
export async function followDesktopUpdate(): Promise<void> {
  const bridge = bridgeOf();
  if (!bridge) return;
  bridge.onUpdateReady?.((body) => {
    pushes += 1;
    const status = acceptUpdateStatus(body);
    // A push in the middle of a step must not free the buttons early, so pending lasts until a
    // status that is over.
    show(status, updateStore.getSnapshot().pending && !isOver(status));
  });
  // Taken before the wait: if a push raises the count from 3 to 4 meanwhile, the answer is older
  // than what is shown and is ignored.
  const before = pushes;
  const status = await readUpdateStatus();
  if (before === pushes) show(status, updateStore.getSnapshot().pending);
}

/** Has the updater take a step; one at a time. */
export async function performUpdate(action: UpdateAction): Promise<void> {
  const { status, pending } = updateStore.getSnapshot();
  // A second press while a step runs sends nothing.
  if (pending) return;
  updateStore.set({ status, pending: true });
  const before = pushes;
  const reached = await requestUpdate(action);
  // After a push, only the pending mark is cleared and the newer status stays.
  if (before === pushes) show(reached);
  else updateStore.set({ ...updateStore.getSnapshot(), pending: false });
}

async function requestUpdate(action: UpdateAction): Promise<UpdateStatus> {
  try {
    const install = bridgeOf()?.installUpdate;
    // Thrown so that a missing updater takes the same path as a failed request.
    if (!install) throw new Error("Desktop updater unavailable");
    return acceptUpdateStatus(await install(action));
  } catch (error) {
    const stage = action === "install-deb" ? "install" : action;
    reportHandledError(error, { site: `update.${stage}` });
    const { status } = updateStore.getSnapshot();
    // A manual status is kept and only marked as failed, since its command is still needed for
    // installing by hand.
    return status.state === "manual" ? { ...status, attempt: "failed" } : localUpdateFailure(stage);
  }
}
