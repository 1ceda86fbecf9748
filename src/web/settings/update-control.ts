import type { UpdateStatus } from "@mivo/shared/bridge/contract";
import type { MessageKey } from "../i18n/catalogs/en/index";
import type { ToastText } from "../ui/toasts";
import type { UpdateAction } from "../updates/desktop-update";

interface UpdateControl {
  /** What pressing the button does. */
  readonly action: UpdateAction;
  readonly track: MessageKey;
  readonly label: MessageKey;
  readonly disabled: boolean;
  readonly caption: ToastText | null;
}

/**
 * The button beside the application's version, and what is said of updates there; null where there is nothing to press.
 * `pending`: something that the person asked for is under way. `isUpToDate`: their check has just found nothing newer.
 */
export function updateControl(
  status: UpdateStatus,
  pending: boolean,
  isUpToDate: boolean,
): UpdateControl | null {
  const { state } = status;
  if (state === "disabled" || state === "installed" || state === "manual") return null;
  const action = state === "failed" ? status.stage : state === "available" ? "download" : "check";
  const isChecking = state === "checking" || (pending && action === "check");
  const track =
    state === "failed"
      ? "updateReady.retry"
      : state === "available"
        ? "updateReady.download"
        : "settings.about.checkUpdates";
  return {
    action,
    track,
    label: isUpToDate ? "settings.about.upToDate" : isChecking ? "settings.about.checkingUpdates" : track,
    disabled: pending || isUpToDate || state === "checking" || state === "downloading" || state === "ready",
    caption: isChecking ? null : captionOf(status, pending),
  };
}

function captionOf(status: UpdateStatus, pending: boolean): ToastText | null {
  if (pending || status.state === "downloading") return { key: "updateReady.downloading.title" };
  switch (status.state) {
    case "available":
      return { key: "settings.about.updateAvailable", values: { version: status.version } };
    case "failed":
      return { key: `updateReady.failed.${status.stage}.title` };
    case "ready":
      return { key: "updateReady.installing.title" };
    default:
      return null;
  }
}
