import type { DictationStatus } from "@mivo/shared/dictation/contract";
import { useEffect } from "react";
import { formatDownloadSize } from "../i18n/size";
import { useI18n } from "../i18n/use-i18n";
import { Button } from "../ui/button";
import { AlertLine, ConfirmDialog, HeadedDialog } from "../ui/dialog";
import { DownloadProgress } from "../ui/download-progress";
import { type DictationModelControls, isModelDownloadBusy, useDictationModel } from "./model-controls";

/** What the person decides about the dictation model. While this is drawn, the model's status is kept up to date. */
export function DictationModelDialogs() {
  const model = useDictationModel();
  const controls = model?.controls;
  useEffect(() => controls?.connect(), [controls]);
  if (!model?.status || !model.dialog) return null;
  const Dialog = model.dialog === "remove" ? RemoveDialog : DownloadDialog;
  return <Dialog status={model.status} busy={model.busy} controls={model.controls} />;
}

interface ModelDialogProps {
  readonly status: DictationStatus;
  readonly busy: boolean;
  readonly controls: DictationModelControls;
}

function useSizes({ size, downloaded }: DictationStatus) {
  const { locale } = useI18n();
  return { size: formatDownloadSize(size, locale), done: formatDownloadSize(downloaded, locale) };
}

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

function DownloadDialog(props: ModelDialogProps) {
  if (isModelDownloadBusy(props.status)) return <ProgressDialog {...props} />;
  return <OfferDialog {...props} />;
}

function ProgressDialog({ status, busy, controls }: ModelDialogProps) {
  const { text } = useI18n();
  const sizes = useSizes(status);
  const title = text("dictation.download.progress.title");
  const close = () => controls.open(null);
  return (
    <HeadedDialog
      title={title}
      onClose={close}
      actions={
        <>
          <Button
            variant="secondary"
            track="dictation.download.cancel"
            availableReadOnly
            disabled={busy}
            onClick={() => void controls.execute("cancel")}
          >
            {text("dictation.download.cancel")}
          </Button>
          <Button variant="primary" track="dictation.download.close" availableReadOnly onClick={close}>
            {text("dictation.download.close")}
          </Button>
        </>
      }
    >
      <DownloadProgress label={title} status={status} />
      <p aria-live="polite" className="text-secondary">
        {text(
          status.phase === "verifying" ? "dictation.download.verifying" : "dictation.download.progress.line",
          sizes,
        )}
      </p>
      <p className="text-pretty text-secondary text-small">{text("dictation.download.progress.hint")}</p>
    </HeadedDialog>
  );
}

const failureKey = (error: DictationStatus["error"]) =>
  error === "space" || error === "verification" || error === "storage"
    ? (`dictation.download.failed.${error}` as const)
    : "dictation.download.failed.body";

function OfferDialog({ status, busy, controls }: ModelDialogProps) {
  const { text } = useI18n();
  const sizes = useSizes(status);
  const hasFailed = status.phase === "failed";
  const confirm = hasFailed ? "common.tryAgain" : "dictation.download.confirm";
  const close = () => controls.open(null);
  return (
    <HeadedDialog
      title={text(hasFailed ? "dictation.download.failed.title" : "dictation.download.title")}
      onClose={close}
      actions={
        <>
          <Button variant="secondary" track="common.cancel" availableReadOnly onClick={close}>
            {text("common.cancel")}
          </Button>
          <Button
            variant="primary"
            track={confirm}
            availableReadOnly
            busy={busy}
            onClick={() => void controls.execute("download")}
          >
            {text(confirm, sizes)}
          </Button>
        </>
      }
    >
      {hasFailed ? (
        <AlertLine>{text(failureKey(status.error), sizes)}</AlertLine>
      ) : (
        <>
          <p className="text-pretty text-secondary">{text("dictation.download.what")}</p>
          <p className="text-pretty text-secondary">{text("dictation.download.cost", sizes)}</p>
        </>
      )}
    </HeadedDialog>
  );
}
