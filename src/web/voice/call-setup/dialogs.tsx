/*
 * Draws the dialogs for a call that cannot start yet, from the snapshot of the call set-up store.
 * The status decides which one appears: the computer is offline, parts are missing, or the check
 * itself failed. The main dialog derives one of three views from the missing parts and builds its
 * title, buttons and texts from that. It keeps no state of its own, so pressing a button calls
 * into the set-up and the next snapshot redraws it.
 */
import type { PhoneCallSetupPart } from "@mivo/shared/phone/protocol";
import type { VoiceLocale } from "@mivo/shared/voice/contract";
import { downloadSizeNeeded, isModelDownloadBusy } from "@mivo/shared/voice/model-download";
import { useSyncExternalStore } from "react";
import { formatDownloadSize } from "../../i18n/size";
import { useI18n } from "../../i18n/use-i18n";
import { DownloadDialog } from "../../ui/download-dialog";
import { DownloadProgress } from "../../ui/download-progress";
import { Icon } from "../../ui/icon";
import { SettingsRow } from "../../ui/settings-row";
import { languageName } from "../language-name";
import { type CallSetup, type CallSetupStatus, callSetupSnapshot, subscribeCallSetup } from "./store";

/** Shows what a call lacks, while somebody wants to call. */
export function CallSetupFailureDialog() {
  // Null means that nobody is trying to call, and nothing is drawn.
  const setup = useSyncExternalStore(subscribeCallSetup, callSetupSnapshot);
  if (!setup) return null;
  const { status, failed, close } = setup;
  // The status is looked at before the failure mark. A failure with a known status therefore goes
  // to the dialog that lists the parts, and only one without any status ends in the plain dialog
  // below.
  if (status === "offline") return <PhoneOfflineDialog onClose={close} />;
  if (status) return <CallSetupDialog setup={setup} status={status} />;
  return failed ? <CheckFailedDialog setup={setup} /> : null;
}

/**
 * No status is known here, so neither parts nor sizes can be named. The body text is shared with
 * failed downloads.
 */
function CheckFailedDialog({ setup: { close, retry } }: { readonly setup: CallSetup }) {
  const { text } = useI18n();
  return (
    <DownloadDialog
      title={text("call.setup.failedTitle")}
      size=""
      onClose={close}
      secondary={{ message: "common.cancel", onClick: close }}
      primary={{ message: "common.tryAgain", onClick: retry }}
      failure={text("dictation.download.failed.body")}
    />
  );
}

/** Tells on a phone that the computer does not answer. */
export function PhoneOfflineDialog({ onClose }: { readonly onClose: () => void }) {
  const { text } = useI18n();
  return (
    <DownloadDialog
      title={text("call.setup.phoneOfflineTitle")}
      size=""
      onClose={onClose}
      secondary={null}
      primary={{ message: "dictation.download.close", onClick: onClose }}
    >
      <p className="text-pretty text-secondary">{text("voice.phone.unavailable.offline")}</p>
    </DownloadDialog>
  );
}

type View = "offer" | "progress" | "failure";

function viewOf({ busy, failed }: CallSetup, missing: readonly PhoneCallSetupPart[]): View {
  // The length is checked because every() is true for an empty list, which would show progress
  // with nothing missing. If one part is downloading and the other has failed, not all are busy
  // and the view becomes "failure"; with both downloading it is "progress".
  if (busy || (missing.length > 0 && missing.every(isModelDownloadBusy))) return "progress";
  return failed || missing.some(({ phase }) => phase === "failed") ? "failure" : "offer";
}

interface CallSetupDialogProps {
  readonly setup: CallSetup;
  readonly status: CallSetupStatus;
}

export function CallSetupDialog({ setup, status }: CallSetupDialogProps) {
  const { text, locale } = useI18n();
  const { agent, phone, reply, canCancel, cancel, close, download } = setup;
  // Ready parts drop out here, so they count neither for the view nor for the sizes, though both
  // rows are still drawn.
  const missing = [status.dictation, status.voice].filter(({ phase }) => phase !== "ready");
  const view = viewOf(setup, missing);
  // Adds first and formats once, so rounding happens only on the total. An empty list gives 0.
  const sizeOf = (sizes: readonly number[]) =>
    formatDownloadSize(
      sizes.reduce((sum, size) => sum + size, 0),
      locale,
    );

  const titles = {
    offer: "call.setup.title",
    progress: phone ? "call.setup.phoneProgress" : "call.setup.progressTitle",
    failure: "call.setup.failedTitle",
  } as const;
  // One missing part reads the same on a phone and on the computer; only the text for both
  // differs.
  const needs = missing.length === 1 ? "one" : phone ? "phoneBoth" : "both";
  // One part without space is enough for this text. It names the full size of all missing parts,
  // while the size in the dialog's head counts what each still needs.
  const failure = missing.some(({ error }) => error === "space")
    ? text("call.setup.noSpace", { size: sizeOf(missing.map(({ size }) => size)) })
    : text("dictation.download.failed.body");
  // Offer and failure share the same button and action; only its label differs.
  const start = view === "failure" ? "common.tryAgain" : "dictation.download.confirm";
  // The download gets the very status that is drawn, so that the desktop port can compare it with
  // the present one and start nothing larger than the person saw. During progress, the cancel
  // button is left out where the set-up cannot cancel.
  return (
    <DownloadDialog
      title={text(titles[view])}
      size={sizeOf(missing.map(downloadSizeNeeded))}
      onClose={close}
      {...(view === "progress"
        ? {
            secondary: canCancel ? { message: "dictation.download.cancel", onClick: cancel } : null,
            primary: { message: "dictation.download.close", onClick: close },
          }
        : {
            secondary: { message: "common.cancel", onClick: close },
            primary: { message: start, onClick: () => download(status) },
          })}
      failure={view === "failure" ? failure : undefined}
    >
      {view === "offer" && (
        <p className="text-pretty text-secondary">{text(`call.setup.${needs}`, { agent })}</p>
      )}
      <div className="-mx-space-14 flex flex-col">
        <CallSetupRow kind="dictation" part={status.dictation} agent={agent} reply={reply} />
        <CallSetupRow kind="voice" part={status.voice} agent={agent} reply={reply} />
      </div>
      {view === "progress" && (
        <p className="text-pretty text-secondary text-small">{text("call.setup.hint")}</p>
      )}
    </DownloadDialog>
  );
}

interface CallSetupRowProps {
  readonly kind: "dictation" | "voice";
  readonly part: PhoneCallSetupPart;
  readonly agent: string;
  readonly reply: VoiceLocale;
}

function CallSetupRow({ kind, part, agent, reply }: CallSetupRowProps) {
  const { text, locale } = useI18n();
  const size = formatDownloadSize(part.size, locale);
  const done = formatDownloadSize(part.downloaded, locale);
  const label = text(kind === "dictation" ? "dictation.settings.row.title" : "voice.title");
  // A part that failed at 40 of 100 keeps its bar and its numbers. One that failed at 0 looks like
  // a part that was never begun.
  const hasProgress = isModelDownloadBusy(part) || (part.phase === "failed" && part.downloaded > 0);

  // The order matters: once ready, untouched and verifying parts are dealt with, what remains is
  // either downloading or stopped halfway, and both have numbers to show.
  function caption(): string {
    if (part.phase === "ready") return text("dictation.settings.row.ready", { size });
    if (!hasProgress) return text(`call.setup.${kind}`, { agent, language: languageName(reply, locale) });
    if (part.phase === "verifying") return text("dictation.download.verifying");
    const line =
      part.phase === "failed" ? "dictation.download.progress.line" : "dictation.settings.row.progress";
    return text(line, { size, done });
  }
  // The size stands at the end only in rows without progress, whose caption names the person's
  // agent and language but no size. Caption and bar share a polite live region, so changes are
  // read out without interrupting.
  return (
    <SettingsRow
      icon={kind === "dictation" ? "mic" : "speaker"}
      label={label}
      inlineTrailing
      detail={
        <span className="flex flex-col gap-space-6" aria-live="polite">
          {caption()}
          {hasProgress && <DownloadProgress label={label} status={part} />}
        </span>
      }
    >
      {part.phase === "ready" ? (
        <Icon name="check" className="text-success" />
      ) : (
        !hasProgress && <span className="text-secondary text-small">{size}</span>
      )}
    </SettingsRow>
  );
}
