import { useEffect, useMemo, useRef } from "react";
import type { DictationPhase } from "../../../dictation/session";
import { useReadOnly } from "../../../ui/read-only";
import { PhoneOfflineDialog } from "../../../voice/call-setup/dialogs";
import type { PhoneHost } from "../../../voice/phone-call/host";
import type { ComposerNotice } from "../hint";
import { ComposerInput, type ComposerProps, NO_CALL } from "../input";
import { PhoneCallBar } from "./phone-call-bar";
import { PhoneDictationButton } from "./phone-dictation-button";
import type { CalledChat } from "./start";
import { type PhoneCall, usePhoneCall } from "./use-phone-call";

interface PhoneComposerProps {
  readonly host: PhoneHost;
  readonly chat: CalledChat;
  readonly message: ComposerProps;
}

function dictationPhase({ session, caption }: PhoneCall): DictationPhase {
  if (session?.mode !== "dictation") return caption === "draft" ? "draft" : "idle";
  return session.state === "writing" || session.state === "listening" ? session.state : "preparing";
}

/** What the line under the message box says of the phone. */
function noticeOf({ caption, reason: reasonFor }: PhoneCall): ComposerNotice | undefined {
  if (caption === "draft") return "dictation.mic.draftHint";
  const reason = caption && reasonFor(caption);
  return reason ? `voice.phone.unavailable.${reason}` : undefined;
}

/** The message box on a phone, which hears and speaks through the person's computer. */
export function PhoneComposer({ host, chat, message }: PhoneComposerProps) {
  const isOffline = useReadOnly();
  const field = useRef<HTMLTextAreaElement | null>(null);
  const caret = useRef(0);
  const { draftId, onChange, disabled = false, sendDisabled = false } = message;
  const phone = usePhoneCall({
    host,
    chat,
    draftId,
    disabled,
    offline: isOffline,
    selection: () =>
      field.current && { start: field.current.selectionStart, end: field.current.selectionEnd },
    onChange(next, at) {
      caret.current = at;
      onChange(next, at);
    },
  });
  const { controls, caption, hidden, offlineDialog } = phone;
  useEffect(() => {
    if (caption === null || caption === "draft") return;
    const clear = (event: PointerEvent) => {
      const isOurs = event.target instanceof Element && event.target.closest("[data-phone-voice-button]");
      if (!isOurs) controls.clearCaption();
    };
    window.addEventListener("pointerdown", clear);
    return () => window.removeEventListener("pointerdown", clear);
  }, [caption, controls]);

  const input = {
    ...message.input,
    ref(node: HTMLTextAreaElement | null) {
      field.current = node;
      message.input?.ref?.(node);
    },
  };
  const phase = dictationPhase(phone);
  const dictation = useMemo(
    () => ({
      available: true,
      phase,
      caret,
      spectrum: controls.microphone,
      active: phase === "listening" || phase === "writing",
      busy: phase === "preparing" || phase === "listening" || phase === "writing",
      clear: controls.clearCaption,
      cancel: controls.cancelDictation,
      finish: async () => controls.finishDictation(),
      start: async () => controls.start("dictation"),
    }),
    [phase, controls],
  );
  const callReason = phone.reason("brainstorm");
  // Who calls while the computer cannot be reached is told what to do about it.
  const isAway = callReason === "offline";
  const canCall = isAway || (!disabled && (callReason === null || controls.canBeSetUp(callReason)));
  const voiceStart = useMemo(
    () =>
      canCall
        ? {
            agent: chat.agent,
            onStart: () => controls.start("brainstorm"),
            availableReadOnly: isAway,
          }
        : NO_CALL,
    [canCall, isAway, chat.agent, controls],
  );

  if (hidden) return <ComposerInput {...message} />;
  if (phone.session?.mode === "brainstorm")
    return <PhoneCallBar phone={phone} agent={chat.agent} message={message} />;
  const notice = noticeOf(phone);
  return (
    <>
      <ComposerInput
        {...message}
        input={input}
        voiceStart={voiceStart}
        phone={{
          dictation,
          ...(notice && { notice }),
          ...(!dictation.busy && {
            button: <PhoneDictationButton phone={phone} disabled={disabled || sendDisabled} />,
          }),
        }}
      />
      {offlineDialog && <PhoneOfflineDialog onClose={controls.closeOfflineDialog} />}
    </>
  );
}
