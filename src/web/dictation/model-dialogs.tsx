/*
 * Draws the dialog in which a person downloads or removes the dictation model, or nothing when
 * none is open. DictationModelDialogs connects to the model's controls, reads their snapshot and
 * picks one of two dialogs. The dialogs keep no state: buttons call open or execute on the
 * controls, and the changed snapshot comes back as new props. So the download dialog goes from
 * offer to progress to failure by itself as the status changes.
 */
import type { DictationStatus } from "@mivo/shared/dictation/contract";
import { isModelDownloadBusy } from "@mivo/shared/voice/model-download";
import { useEffect } from "react";
import { formatDownloadSize } from "../i18n/size";
import { useI18n } from "../i18n/use-i18n";
import { ConfirmDialog } from "../ui/dialog";
import { DownloadDialog, DownloadState } from "../ui/download-dialog";
import { type DictationModelControls, useDictationModel } from "./model-controls";

/** What the person decides about the dictation model. While this is drawn, the model's status is kept up to date. */
export function DictationModelDialogs() {
  const model = useDictationModel();
  const controls = model?.controls;
  // connect returns the function that stops listening, which React calls on unmount or when the
  // controls change. Without controls, the effect does nothing and has nothing to clean up.
  useEffect(() => controls?.connect(), [controls]);
  // A dialog opened before the first status has arrived stays undrawn until then, as its sizes
  // come from the status.
  if (!model?.status || !model.dialog) return null;
  const Dialog = model.dialog === "remove" ? RemoveDialog : ModelDownloadDialog;
  return <Dialog status={model.status} busy={model.busy} controls={model.controls} />;
}

interface ModelDialogProps {
  readonly status: DictationStatus;
  readonly busy: boolean;
  readonly controls: DictationModelControls;
}

/**
 * Gives both sizes as text in the person's language, ready to be filled into the messages.
 */
function useSizes({ size, downloaded }: DictationStatus) {
  const { locale } = useI18n();
  return { size: formatDownloadSize(size, locale), done: formatDownloadSize(downloaded, locale) };
}

/**
 * Confirming does not close the dialog here. execute closes it when the request has ended, whether
 * it went well or not, and shows a toast for a failure.
 */
function RemoveDialog({ status, busy, controls }: ModelDialogProps) {
  const { text } = useI18n();
  const sizes = useSizes(status);
  return (
    <ConfirmDialog
      open
      title={text("dictation.settings.remove.title")}
      body={text("dictation.settings.remove.body", sizes)}
      cancelLabel={text("common.cancel")}
      cancelTrack="common.cancel"
      confirmLabel={text("dictation.settings.row.remove")}
      confirmTrack="dictation.settings.row.remove"
      busy={busy}
      availableReadOnly
      onCancel={() => controls.open(null)}
      onConfirm={() => void controls.execute("remove")}
    />
  );
}

/**
 * Three errors have a message of their own, so "space" gives "dictation.download.failed.space".
 * Any other error, or none, gets the general text, which keeps the key within the catalog.
 */
const failureKey = (error: DictationStatus["error"]) =>
  error === "space" || error === "verification" || error === "storage"
    ? (`dictation.download.failed.${error}` as const)
    : "dictation.download.failed.body";

/**
 * One dialog for three situations: progress while the download is busy, otherwise the failure with
 * a way to try again, or the offer with its cost.
 */
function ModelDownloadDialog({ status, busy, controls }: ModelDialogProps) {
  const { text } = useI18n();
  const sizes = useSizes(status);
  // Only hides the dialog; a running download goes on, and the controls tell by toast when it is
  // ready.
  const close = () => controls.open(null);
  const shared = { size: sizes.size, onClose: close };
  if (isModelDownloadBusy(status)) {
    const title = text("dictation.download.progress.title");
    const isVerifying = status.phase === "verifying";
    return (
      <DownloadDialog
        {...shared}
        title={title}
        secondary={{
          message: "dictation.download.cancel",
          disabled: busy,
          // Disabled while a request runs, because execute would ignore the click then.
          onClick: () => void controls.execute("cancel"),
        }}
        primary={{ message: "dictation.download.close", onClick: close }}
      >
        <DownloadState
          label={title}
          status={status}
          hint={text("dictation.download.progress.hint")}
          line={text(
            isVerifying ? "dictation.download.verifying" : "dictation.download.progress.line",
            sizes,
          )}
        />
      </DownloadDialog>
    );
  }
  // Changes title, main button and text together; the explanation and the cost are left out after
  // a failure.
  const hasFailed = status.phase === "failed";
  return (
    <DownloadDialog
      {...shared}
      title={text(hasFailed ? "dictation.download.failed.title" : "dictation.download.title")}
      secondary={{ message: "common.cancel", onClick: close }}
      primary={{
        message: hasFailed ? "common.tryAgain" : "dictation.download.confirm",
        busy,
        // The dialog stays open, and turns into the progress view once a busy status arrives.
        onClick: () => void controls.execute("download"),
      }}
      failure={hasFailed ? text(failureKey(status.error), sizes) : undefined}
    >
      {!hasFailed && (
        <>
          <p className="text-pretty text-secondary">{text("dictation.download.what")}</p>
          <p className="text-pretty text-secondary">{text("dictation.download.cost", sizes)}</p>
        </>
      )}
    </DownloadDialog>
  );
}
