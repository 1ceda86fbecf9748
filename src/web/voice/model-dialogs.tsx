/*
 * Draws the dialog that the voice controls hold open: the question before removing, or the
 * download with its question, progress and failure. The outer component connects the controls
 * while it is mounted, and that connection brings in the status that the dialogs show. Which form
 * the download takes is worked out at each render from the status and the plan, so one open dialog
 * moves from question to progress to failure by itself. Buttons call back into the controls, and
 * the changed store draws the dialog anew.
 */
import type { VoiceStatus } from "@mivo/shared/voice/contract";
import { useEffect } from "react";
import { formatDownloadSize } from "../i18n/size";
import { useI18n } from "../i18n/use-i18n";
import { ConfirmDialog } from "../ui/dialog";
import { DownloadDialog, DownloadState } from "../ui/download-dialog";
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
  // connect returns its own cleanup, which React runs on unmounting. Depending on model instead
  // would reconnect at every render, since that is a new object each time.
  useEffect(() => controls?.connect(), [controls]);
  // Stands after the effect, so the connection is kept while no dialog is open.
  if (!model?.status || !model.dialog) return null;
  const { status, dialog } = model;
  return dialog.type === "remove" ? (
    <RemoveDialog model={model} status={status} />
  ) : (
    <VoiceDownloadDialog model={model} status={status} dialog={dialog} />
  );
}

interface VoiceDialogProps {
  readonly model: VoiceModelWithControls;
  readonly status: VoiceStatus;
}

function RemoveDialog({ model: { busy, controls }, status: { reclaimableBytes } }: VoiceDialogProps) {
  const { text, locale } = useI18n();
  // With an unknown size this is false, and spreading false adds no body at all. A size of 0 is
  // still shown.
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
      availableReadOnly
      onCancel={controls.close}
      onConfirm={() => void controls.act("remove")}
    />
  );
}

interface VoiceDownloadProps extends VoiceDialogProps {
  readonly dialog: Extract<VoiceDialog, { type: "download" }>;
}

/** Whether the dialog tells of a failure; a plan that grew since then is a question of its own. */
function hasFailed({ model: { failed }, status, dialog }: VoiceDownloadProps): boolean {
  // A failure at size 10 is shown for a plan of 10. A plan of 20 for the same voice is a new
  // question, as is one marked reconfirm.
  const isAboutThis = status.phase === "failed" && status.voice === dialog.voice;
  return failed || (isAboutThis && !dialog.reconfirm && dialog.plan.size <= status.size);
}

function VoiceDownloadDialog(props: VoiceDownloadProps) {
  const { model, status, dialog } = props;
  const { busy, controls } = model;
  const { text, locale } = useI18n();
  const isDownloading = isVoiceDownloading(status);
  // While a download runs its own size counts, because the progress is measured against it.
  const size = formatDownloadSize(isDownloading ? status.size : dialog.plan.size, locale);
  const shared = { size, onClose: controls.close };
  // Checked before the failure, so a running download shows its progress even if a request has
  // failed.
  if (isDownloading) {
    const title = text("voice.progress.title");
    const done = formatDownloadSize(status.downloaded, locale);
    return (
      <DownloadDialog
        {...shared}
        title={title}
        secondary={{
          message: "voice.action.cancel",
          disabled: busy,
          // Cancelling stops the download, whereas closing just hides the dialog and lets it go
          // on.
          onClick: () => void controls.act("cancel-download"),
        }}
        primary={{ message: "common.close", onClick: controls.close }}
      >
        <DownloadState
          label={title}
          status={status}
          hint={text("voice.progress.hint")}
          line={text(status.phase === "verifying" ? "voice.progress.verify" : "voice.progress.dialog", {
            size,
            done,
          })}
        />
      </DownloadDialog>
    );
  }
  // Serves the first try and the next one alike; both ask for a fresh plan before downloading.
  const download = { busy, onClick: () => void controls.act("download") };
  // A failed request may leave the status without an error of its own, and the text for storage is
  // then used.
  if (hasFailed(props))
    return (
      <DownloadDialog
        {...shared}
        title={text("voice.download.failed")}
        secondary={{ message: "common.close", onClick: controls.close }}
        primary={{ message: "common.tryAgain", ...download }}
        failure={text(`voice.error.${status.error ?? "storage"}`, { size })}
      />
    );
  return (
    <DownloadDialog
      {...shared}
      title={text(dialog.plan.first ? "voice.download.first" : "voice.download.more")}
      secondary={{ message: "common.cancel", onClick: controls.close }}
      primary={{ message: "voice.download.confirm", ...download }}
    >
      <p className="text-pretty text-secondary">{text("voice.description")}</p>
      <p className="text-pretty text-secondary">{text("voice.download.body", { size })}</p>
    </DownloadDialog>
  );
}
