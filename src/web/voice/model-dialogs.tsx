import type { VoiceStatus } from "@mivo/shared/voice/contract";
import { useEffect } from "react";
import { formatDownloadSize } from "../i18n/size";
import { useI18n } from "../i18n/use-i18n";
import { Button } from "../ui/button";
import { AlertLine, ConfirmDialog, HeadedDialog } from "../ui/dialog";
import { DownloadProgress } from "../ui/download-progress";
import {
  isVoiceDownloading,
  useVoiceModel,
  type VoiceDialog,
  type VoiceModelWithControls,
} from "./model-controls";

/** What the person decides about the voices. While this is drawn, their status is kept up to date. */
export function VoiceModelDialogs() {
  const model = useVoiceModel();
  const controls = model?.controls;
  useEffect(() => controls?.connect(), [controls]);
  if (!model?.status || !model.dialog) return null;
  const { status, dialog } = model;
  return dialog.type === "remove" ? (
    <RemoveDialog model={model} status={status} />
  ) : (
    <DownloadDialog model={model} status={status} dialog={dialog} />
  );
}

interface VoiceDialogProps {
  readonly model: VoiceModelWithControls;
  readonly status: VoiceStatus;
}

function RemoveDialog({ model: { busy, controls }, status: { reclaimableBytes } }: VoiceDialogProps) {
  const { text, locale } = useI18n();
  const body = reclaimableBytes !== null && {
    body: text("voice.remove.body", { size: formatDownloadSize(reclaimableBytes, locale) }),
  };
  return (
    <ConfirmDialog
      open
      title={text("voice.remove.title")}
      {...body}
      cancelLabel={text("common.cancel")}
      cancelTrack="common.cancel"
      confirmLabel={text("voice.action.remove")}
      confirmTrack="voice.action.remove"
      busy={busy}
      onCancel={controls.close}
      onConfirm={() => void controls.act("remove")}
    />
  );
}

interface DownloadDialogProps extends VoiceDialogProps {
  readonly dialog: Extract<VoiceDialog, { type: "download" }>;
}

/** Whether the dialog tells of a failure; a plan that grew since then is a question of its own. */
function hasFailed(
  { failed }: { readonly failed: boolean },
  status: VoiceStatus,
  dialog: DownloadDialogProps["dialog"],
) {
  const isAboutThis = status.phase === "failed" && status.voice === dialog.voice;
  return failed || (isAboutThis && !dialog.reconfirm && dialog.plan.size <= status.size);
}

function DownloadDialog(props: DownloadDialogProps) {
  if (isVoiceDownloading(props.status)) return <ProgressDialog {...props} />;
  return hasFailed(props.model, props.status, props.dialog) ? (
    <FailureDialog {...props} />
  ) : (
    <OfferDialog {...props} />
  );
}

function ProgressDialog({ model: { busy, controls }, status }: VoiceDialogProps) {
  const { text, locale } = useI18n();
  const title = text("voice.progress.title");
  const sizes = {
    size: formatDownloadSize(status.size, locale),
    done: formatDownloadSize(status.downloaded, locale),
  };
  return (
    <HeadedDialog
      title={title}
      onClose={controls.close}
      actions={
        <>
          <Button
            variant="secondary"
            track="voice.action.cancel"
            availableReadOnly
            disabled={busy}
            onClick={() => void controls.act("cancel-download")}
          >
            {text("voice.action.cancel")}
          </Button>
          <Button variant="primary" track="common.close" availableReadOnly onClick={controls.close}>
            {text("common.close")}
          </Button>
        </>
      }
    >
      <DownloadProgress label={title} status={status} />
      <p aria-live="polite" className="text-secondary">
        {text(status.phase === "verifying" ? "voice.progress.verify" : "voice.progress.dialog", sizes)}
      </p>
      <p className="text-pretty text-secondary text-small">{text("voice.progress.hint")}</p>
    </HeadedDialog>
  );
}

function FailureDialog({ model: { busy, controls }, status, dialog }: DownloadDialogProps) {
  const { text, locale } = useI18n();
  const size = formatDownloadSize(dialog.plan.size, locale);
  return (
    <HeadedDialog
      title={text("voice.download.failed")}
      onClose={controls.close}
      actions={
        <>
          <Button variant="secondary" track="common.close" availableReadOnly onClick={controls.close}>
            {text("common.close")}
          </Button>
          <Button
            variant="primary"
            track="common.tryAgain"
            availableReadOnly
            busy={busy}
            onClick={() => void controls.act("download")}
          >
            {text("common.tryAgain", { size })}
          </Button>
        </>
      }
    >
      <AlertLine>{text(`voice.error.${status.error ?? "storage"}`, { size })}</AlertLine>
    </HeadedDialog>
  );
}

function OfferDialog({ model: { busy, controls }, dialog: { plan } }: DownloadDialogProps) {
  const { text, locale } = useI18n();
  const size = formatDownloadSize(plan.size, locale);
  return (
    <HeadedDialog
      title={text(plan.first ? "voice.download.first" : "voice.download.more")}
      onClose={controls.close}
      actions={
        <>
          <Button variant="secondary" track="common.cancel" availableReadOnly onClick={controls.close}>
            {text("common.cancel")}
          </Button>
          <Button
            variant="primary"
            track="voice.download.confirm"
            availableReadOnly
            busy={busy}
            onClick={() => void controls.act("download")}
          >
            {text("voice.download.confirm", { size })}
          </Button>
        </>
      }
    >
      <p className="text-pretty text-secondary">{text("voice.description")}</p>
      <p className="text-pretty text-secondary">{text("voice.download.body", { size })}</p>
    </HeadedDialog>
  );
}
