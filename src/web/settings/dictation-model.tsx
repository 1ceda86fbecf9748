/*
 * Shows the state of the dictation model in a settings row with a single button whose meaning
 * follows that state. Status, failure flag and controls come from one hook. The label, the action
 * and the detail text are each worked out from the same status, so a new phase has to be
 * considered in all three.
 */
import type { DictationStatus } from "@mivo/shared/dictation/contract";
import { isModelDownloadBusy } from "@mivo/shared/voice/model-download";
import type { ReactNode } from "react";
import { type DictationModel, useDictationModel } from "../dictation/model-controls";
import { formatDownloadSize } from "../i18n/size";
import { useI18n } from "../i18n/use-i18n";
import { SkeletonLine } from "../ui/badge";
import { Button } from "../ui/button";
import { DownloadProgress } from "../ui/download-progress";
import { SettingsRow } from "../ui/settings-row";

/** The model that writes down what the person says: there, on its way, or to be had. Only on the desktop. */
export function DictationModelSetting() {
  const { text } = useI18n();
  const model = useDictationModel();
  // No model means no row at all, which differs from a model whose status is still null.
  if (!model) return null;
  const { status, busy, failed, controls } = model;
  const label = buttonLabel(model);

  // Has to agree with buttonLabel. Without a status it asks for one again, which is the "try
  // again" case, as the button is disabled until there is a status or a failure. A download under
  // way is cancelled directly, whereas removing and downloading go through controls.open.
  const act = () => {
    if (!status) void controls.execute("status");
    else if (isModelDownloadBusy(status)) void controls.execute("cancel");
    else controls.open(status.phase === "ready" ? "remove" : "download");
  };
  return (
    <SettingsRow
      icon="mic"
      label={text("dictation.settings.row.title")}
      detail={<Detail status={status} failed={failed} />}
    >
      <Button
        variant="secondary"
        size="sm"
        track={label}
        availableReadOnly
        busy={busy}
        keepFocusWhileBusy
        disabled={!status && !failed}
        onClick={act}
      >
        {text(label)}
      </Button>
    </SettingsRow>
  );
}

/**
 * Order matters: a running download or a ready model wins over the failed flag, so an earlier
 * failure does not hide cancel or remove. With a null status and no failure it gives the download
 * label, on a button that is then disabled. The returned key also serves as the button's track
 * name.
 */
function buttonLabel({ status, failed }: Pick<DictationModel, "status" | "failed">) {
  if (status && isModelDownloadBusy(status)) return "dictation.download.cancel";
  if (status?.phase === "ready") return "dictation.settings.row.remove";
  return failed || status?.phase === "failed" ? "common.tryAgain" : "dictation.settings.row.download";
}

interface DetailProps {
  readonly status: DictationStatus | null;
  readonly failed: boolean;
}

function Detail({ status, failed }: DetailProps): ReactNode {
  const { text, locale } = useI18n();
  // The failed flag counts only here. Once a status exists its phase alone decides the detail, and
  // before that a skeleton line stands in.
  if (!status)
    return failed ? (
      <Failure message="dictation.settings.row.failed" />
    ) : (
      <SkeletonLine label={text("dictation.settings.row.title")} compact />
    );
  // Both sizes go to each text that takes values, formatted for the person's locale.
  const sizes = {
    size: formatDownloadSize(status.size, locale),
    done: formatDownloadSize(status.downloaded, locale),
  };
  switch (status.phase) {
    case "downloading":
    // Verifying shares the progress display with downloading, so the bar does not vanish between
    // the last byte and "ready".
    case "verifying":
      return (
        <span className="flex flex-col gap-space-6">
          {text("dictation.settings.row.progress", sizes)}
          <DownloadProgress label={text("dictation.download.progress.title")} status={status} />
        </span>
      );
    case "failed":
      return (
        <Failure
          message={
            status.error === "verification"
              ? "dictation.download.failed.verification"
              : "dictation.settings.row.failed"
          }
        />
      );
    case "ready":
    case "none":
      // The phase completes the message key: "ready" gives "dictation.settings.row.ready".
      return text(`dictation.settings.row.${status.phase}`, sizes);
  }
}

interface FailureProps {
  readonly message: "dictation.settings.row.failed" | "dictation.download.failed.verification";
}

function Failure({ message }: FailureProps) {
  const { text } = useI18n();
  return <span className="text-danger">{text(message)}</span>;
}
