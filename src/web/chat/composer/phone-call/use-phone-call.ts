import type { PhoneCallMode } from "@mivo/shared/phone/protocol";
import { useEffect, useState } from "react";
import { useStableCallback } from "../../../hooks/stable-callback";
import { useStore } from "../../../hooks/use-store";
import { currentDraft } from "../../../stores/drafts";
import { pressedKey } from "../../../ui/keys";
import { isInsideOverlay } from "../../../voice/chat-adapters";
import type { PhoneHost } from "../../../voice/phone-call/host";
import { useChatOpenIntent } from "../../delivery/open-intent";
import { createPhoneCallControls, type PhoneCallControls, type PhoneField } from "./controls";
import type { CalledChat } from "./start";

interface PhoneCallOptions {
  readonly host: PhoneHost;
  readonly chat: CalledChat;
  readonly offline: boolean;
  readonly disabled: boolean;
  readonly draftId: string;
  /** The end of the text without it. */
  readonly selection: () => PhoneField["selection"] | null;
  readonly onChange: (value: string, caret: number) => void;
}

export type PhoneCall = ReturnType<typeof usePhoneCall>;

/** Lets the person talk from their phone, for as long as the chat is open. */
export function usePhoneCall({
  host,
  chat,
  offline,
  disabled,
  draftId,
  selection,
  onChange,
}: PhoneCallOptions) {
  const isOffline = useStableCallback(() => offline);
  const isDisabled = useStableCallback(() => disabled);
  const write = useStableCallback(onChange);
  const read = useStableCallback(() => {
    const { text: value } = currentDraft(draftId);
    const end = value.length;
    return { value, selection: selection() ?? { start: end, end } };
  });
  const [controls] = useState(() =>
    createPhoneCallControls({ host, chat, isOffline, isDisabled, read, write }),
  );
  const view = useStore(controls.view);
  useEffect(() => {
    controls.open();
    return controls.close;
  }, [controls]);
  useChatOpenIntent(chat.id, true, () => controls.start("brainstorm"));
  useEffect(() => controls.subscribeReadiness(controls.readinessChanged), [controls]);
  useEffect(() => endWithPage(controls), [controls]);
  const isTalking = view.session !== null;
  useEffect(() => (isTalking ? endWithEscape(controls) : undefined), [controls, isTalking]);
  return {
    ...view,
    controls,
    reason: (mode: PhoneCallMode) => controls.reason(mode, offline),
  };
}

function endWithPage(controls: PhoneCallControls): () => void {
  const hide = () => {
    if (document.hidden) controls.pageHidden();
  };
  window.addEventListener("focus", controls.lookAgain);
  window.addEventListener("pagehide", controls.stop);
  document.addEventListener("visibilitychange", hide);
  return () => {
    window.removeEventListener("focus", controls.lookAgain);
    window.removeEventListener("pagehide", controls.stop);
    document.removeEventListener("visibilitychange", hide);
  };
}

function endWithEscape(controls: PhoneCallControls): () => void {
  const press = (event: KeyboardEvent) => {
    if (pressedKey(event) !== "Escape" || event.defaultPrevented) return;
    if (isInsideOverlay(event.target) || isInsideOverlay(document.activeElement)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    controls.escape();
  };
  window.addEventListener("keydown", press, true);
  return () => window.removeEventListener("keydown", press, true);
}
