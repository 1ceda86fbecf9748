import { type ReactNode, useMemo, useState } from "react";
import type { I18n } from "../../i18n/use-i18n";
import { ConfirmDialog } from "../../ui/dialog";
import { type SendNowRequest, type SteeringAction, steeringAction } from "../delivery/send-now";
import { useOpenChat } from "../open/open-chat";

/** What the open chat can do about a message that waits. */
export function useSteeringAction(): SteeringAction {
  const { chatId, source, draft, writing, turnFinished } = useOpenChat();
  const status = turnFinished ? null : source.status;
  return useMemo(
    () =>
      steeringAction(chatId, status, {
        draftId: draft.id,
        empty: () => draft.read().text.trim() === "",
        focus: writing.resume,
      }),
    [chatId, status, draft, writing.resume],
  );
}

interface SendNowConfirm {
  /** Missing where nothing can be interrupted. */
  readonly ask: ((request: SendNowRequest) => void) | undefined;
  readonly dialog: ReactNode;
}

/** Asks before a message interrupts the coworker's work. */
export function useSendNowConfirm(
  offer: SteeringAction | undefined,
  agent: string,
  text: I18n["text"],
): SendNowConfirm {
  const [asked, setAsked] = useState<{
    readonly request: SendNowRequest;
    readonly offer: SteeringAction;
  } | null>(null);
  const [busy, setBusy] = useState(false);
  const ask = useMemo(() => offer && ((request: SendNowRequest) => setAsked({ request, offer })), [offer]);
  const confirm = async () => {
    if (!asked) return;
    setBusy(true);
    try {
      await asked.offer.run(asked.request);
    } finally {
      setBusy(false);
      setAsked(null);
      asked.offer.afterClose();
    }
  };
  const dialog = asked && (
    <ConfirmDialog
      open
      title={text("chat.steering.sendNowTitle")}
      body={text("chat.steering.sendNowBody", { agent })}
      cancelLabel={text("chat.steering.sendNowKeep")}
      confirmLabel={text("chat.steering.sendNowConfirm")}
      cancelTrack="chat.steering.sendNowKeep"
      confirmTrack="chat.steering.sendNowConfirm"
      busy={busy}
      onCancel={() => setAsked(null)}
      onConfirm={() => void confirm()}
    />
  );
  return { ask, dialog };
}
