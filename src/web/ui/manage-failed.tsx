import { type ReactNode, useState } from "react";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { runUnlessGuarded } from "../router/leave-guards";
import { ConfirmDialog } from "./dialog";

/** What the person is asked before something they have is put away or removed. */
interface ManageRequest {
  readonly title: string;
  readonly body: string;
  readonly confirm: string;
  readonly confirmTrack: MessageKey;
  readonly danger?: boolean;
  /** What the person edits on the screen goes with it: once they have said yes, they are asked about unsaved words. */
  readonly endsEdits?: boolean;
  /** False when it came only part of the way and can be tried again. */
  readonly run: () => Promise<boolean>;
  readonly done?: () => void;
}

type Phase = "asked" | "running" | "failed" | "runningAgain";

/** Asks, does it, and offers to go on where it came only part of the way. */
export function useManageFailedDialog(): {
  readonly ask: (request: ManageRequest) => void;
  readonly dialog: ReactNode;
} {
  const [shown, setShown] = useState<{ readonly request: ManageRequest; readonly phase: Phase } | null>(null);
  const ask = (request: ManageRequest) => setShown({ request, phase: "asked" });
  if (!shown) return { ask, dialog: null };
  const { request, phase } = shown;
  async function run() {
    setShown({ request, phase: phase === "failed" ? "runningAgain" : "running" });
    const isDone = await request.run();
    setShown(isDone ? null : { request, phase: "failed" });
    if (isDone) request.done?.();
  }
  function confirm() {
    if (!request.endsEdits || phase !== "asked") return void run();
    setShown(null);
    runUnlessGuarded(run);
  }
  return {
    ask,
    dialog: (
      <ManageDialog request={request} phase={phase} onCancel={() => setShown(null)} onConfirm={confirm} />
    ),
  };
}

interface ManageDialogProps {
  readonly request: ManageRequest;
  readonly phase: Phase;
  readonly onCancel: () => void;
  readonly onConfirm: () => void;
}

function ManageDialog({ request, phase, onCancel, onConfirm }: ManageDialogProps) {
  const { text } = useI18n();
  const hasFailed = phase === "failed" || phase === "runningAgain";
  return (
    <ConfirmDialog
      open
      danger={request.danger}
      title={hasFailed ? text("manage.failed.title") : request.title}
      body={hasFailed ? text("manage.failed.body") : request.body}
      cancelLabel={text("common.cancel")}
      cancelTrack="common.cancel"
      confirmLabel={hasFailed ? text("common.tryAgain") : request.confirm}
      confirmTrack={hasFailed ? "common.tryAgain" : request.confirmTrack}
      busy={phase === "running" || phase === "runningAgain"}
      onCancel={onCancel}
      onConfirm={onConfirm}
    />
  );
}
