/*
 * Draws the settings row for the voices on the computer. One model from useVoiceModel feeds the
 * status line, the main button and the preview row below them. mainActionOf reduces its status and
 * failed flag to a single key, which is at once the button's label, its tracking name and what act
 * decides by. A flag outside the component carries a wish for focus from another page to the row
 * when it next shows.
 */
import type { VoiceStatus } from "@mivo/shared/voice/contract";
import { type ReactNode, useEffect, useRef } from "react";
import { formatDownloadSize } from "../i18n/size";
import { useI18n } from "../i18n/use-i18n";
import { SkeletonLine } from "../ui/badge";
import { Button } from "../ui/button";
import { DownloadProgress } from "../ui/download-progress";
import { SettingsRow } from "../ui/settings-row";
import { isVoiceDownloading, useVoiceModel, type VoiceModel } from "./model-controls";
import { VoicePreviewRow } from "./voice-preview";

/**
 * Kept outside the component because the row may not be mounted yet when the wish is made. The
 * row's effect clears it, so one wish moves the focus once.
 */
let isFocusWanted = false;

/** Shows the voices' settings to whoever opens that page next. */
export function focusVoiceSettingsNext(): void {
  isFocusWanted = true;
}

type MainAction = "voice.action.cancel" | "common.tryAgain" | "voice.action.remove" | "voice.action.download";

/**
 * The order decides: a running download can be cancelled even if failed is set, and a failure goes
 * before installed voices. With neither status nor failure this gives the download action, but the
 * button is disabled then.
 */
function mainActionOf({ status, failed }: Pick<VoiceModel, "status" | "failed">): MainAction {
  if (isVoiceDownloading(status)) return "voice.action.cancel";
  if (failed || status?.phase === "failed") return "common.tryAgain";
  return status && status.installed.length > 0 ? "voice.action.remove" : "voice.action.download";
}

/** The voices on this computer: which there are, who speaks, and how that sounds. */
export function VoiceModelRow() {
  const { text } = useI18n();
  const model = useVoiceModel();
  const row = useRef<HTMLDivElement>(null);
  const isShown = model?.available === true;
  useEffect(() => {
    // The row draws nothing until the model is available, so the wish is left standing until there
    // is an element to focus.
    if (!isShown || !isFocusWanted) return;
    isFocusWanted = false;
    // The div can take focus only because of its tabIndex. preventScroll leaves the scrolling to
    // the next line, which puts the row in the middle.
    row.current?.focus({ preventScroll: true });
    row.current?.scrollIntoView({ block: "center" });
  }, [isShown]);
  if (!model || !isShown) return null;

  const { status, failed, busy, controls } = model;
  const mainAction = mainActionOf(model);
  // Offers removal beside the main button when there is something to free and that button does
  // something else. With nothing installed and 500 reclaimable bytes, the main button downloads
  // and this one removes.
  const canAlsoRemove =
    status !== null &&
    status.reclaimableBytes !== 0 &&
    !isVoiceDownloading(status) &&
    mainAction !== "voice.action.remove";

  // "common.tryAgain" stands for two things, so failed is tested before the rest: with it the
  // status is fetched again, while a status in the "failed" phase falls through to a new download.
  function act(): void {
    if (mainAction === "voice.action.cancel") void controls.act("cancel-download");
    else if (failed) void controls.refresh();
    else if (mainAction === "voice.action.remove") controls.openRemove();
    else void controls.downloadForApp();
  }
  return (
    <div
      ref={row}
      id="voice-settings"
      tabIndex={-1}
      className="flex flex-col focus-visible:-outline-offset-2"
    >
      <SettingsRow
        icon="speaker"
        label={text("voice.title")}
        detail={
          <span className="flex flex-col gap-space-6">
            {text("voice.description")}
            <StatusLine status={status} failed={failed} />
          </span>
        }
      >
        {canAlsoRemove && (
          <Button
            variant="secondary"
            size="sm"
            track="voice.action.remove"
            availableReadOnly
            disabled={busy}
            onClick={controls.openRemove}
          >
            {text("voice.action.remove")}
          </Button>
        )}
        <Button
          variant="secondary"
          size="sm"
          track={mainAction}
          availableReadOnly
          busy={busy}
          keepFocusWhileBusy
          disabled={!status && !failed}
          onClick={act}
        >
          {text(mainAction)}
        </Button>
      </SettingsRow>
      <VoicePreviewRow state={model} />
    </div>
  );
}

interface StatusLineProps {
  readonly status: VoiceStatus | null;
  readonly failed: boolean;
}

/**
 * Follows the same order as mainActionOf, download before failure before the installed voices, so
 * that the text and the button agree.
 */
function StatusLine({ status, failed }: StatusLineProps): ReactNode {
  const { text, locale } = useI18n();
  const sizeOf = (bytes: number) => formatDownloadSize(bytes, locale);
  if (status && isVoiceDownloading(status)) {
    const sizes = { done: sizeOf(status.downloaded), size: sizeOf(status.size) };
    return (
      <>
        <span>
          {text(status.phase === "verifying" ? "voice.progress.verify" : "voice.progress.row", sizes)}
        </span>
        <DownloadProgress label={text("voice.progress.title")} status={status} />
      </>
    );
  }
  // The flag picks its text before the phase does, just as act refreshes for it instead of
  // downloading.
  if (failed || status?.phase === "failed")
    return (
      <span className="text-danger">{text(failed ? "voice.error.status" : "voice.download.failed")}</span>
    );
  if (!status) return <SkeletonLine label={text("voice.title")} compact />;
  // With nothing installed this is false, which React draws as nothing.
  return (
    status.installed.length > 0 && <span>{text("voice.ready", { size: sizeOf(status.installedBytes) })}</span>
  );
}
