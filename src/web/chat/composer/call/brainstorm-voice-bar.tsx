/*
 * Shows a call held on this computer by feeding the state of a BrainstormLoop into the shared
 * CallBar. The loop owns everything that changes: its state, its composer with view and text, and
 * its meter. This code subscribes to them, reduces them to one status, and sends the person's
 * actions back as calls on the loop. The composer's view decides whether the bar shows a text
 * field or listens.
 */
import type { BrainstormLoop, CallState } from "@mivo/shared/voice/conversation";
import { useCallback, useId } from "react";
import { useStore, useStoreSelector } from "../../../hooks/use-store";
import { chatVoiceLevel, chatVoiceSpectrum } from "../../../voice/chat-voice";
import { SPECTRUM_FLOOR } from "../../../voice/spectrum";
import type { ComposerProps } from "../input";
import { CALL_STATUS, CallBar, CallTextField, useWriteRequests } from "./call-bar";

/** What the call takes over from the chat's message box. */
export type CallComposer = Pick<
  ComposerProps,
  | "label"
  | "placeholder"
  | "sendLabel"
  | "sendTitle"
  | "sendDisabled"
  | "focusRequest"
  | "mode"
  | "modeKey"
  | "aside"
>;

interface BrainstormVoiceBarProps {
  readonly loop: BrainstormLoop;
  /** The person can be heard. */
  readonly isConnected: boolean;
  readonly message: CallComposer;
  readonly chat: string;
  readonly agent: string;
  readonly onEnd: () => void;
}

/**
 * Adds the two states with a spinning loader to those that every call bar shares. The keys are
 * also the return type of shownState, so a status must be listed here before it can be shown.
 */
const STATUS = {
  ...CALL_STATUS,
  connecting: { icon: "loader", text: "settings.web.connecting" },
  sending: { icon: "loader", text: "dictation.mic.transcribing" },
} as const;

/**
 * The order of the checks is the order of precedence. Typing hides everything else, and speech
 * that is playing is shown even while the person cannot be heard yet: false, false, "speaking"
 * gives "speaking", but false, false, "sending" gives "connecting".
 */
const shownState = (isConnected: boolean, isTyping: boolean, state: CallState): keyof typeof STATUS => {
  if (isTyping) return "keyboard";
  if (state === "speaking") return state;
  if (!isConnected) return "connecting";
  return state === "sending" ? state : "listening";
};

/**
 * A spectrum that stays at its floor, for the meter while the person types. It is made once out
 * here so that its functions keep their identity between renders.
 */
const SILENCE = { getSnapshot: () => SPECTRUM_FLOOR, subscribe: () => () => {} };

/** A call that is held on this computer. */
export function BrainstormVoiceBar({
  loop,
  isConnected,
  message,
  chat,
  agent,
  onEnd,
}: BrainstormVoiceBarProps) {
  const id = useId();
  const state = useStore(loop.state);
  const isTyping = useStoreSelector(loop.composer, ({ view }) => view === "keyboard");
  const playbackLevel = useCallback(() => chatVoiceLevel(chat), [chat]);
  const shown = shownState(isConnected, isTyping, state);
  // A request to write that comes during the call opens the keyboard instead of the chat's own
  // message box.
  useWriteRequests(message.focusRequest, loop.openKeyboard);
  return (
    <CallBar
      id={id}
      agent={agent}
      message={message}
      onEnd={onEnd}
      status={STATUS[shown]}
      meter={
        shown === "speaking"
          ? { label: "brainstorm.voice.playback", spectrum: chatVoiceSpectrum(chat) }
          : { label: "dictation.mic.meter", spectrum: isTyping ? SILENCE : loop.meter }
      }
      mascot={{ state: loop.state, playbackLevel }}
      field={isTyping ? <KeyboardField barId={id} loop={loop} message={message} /> : null}
      onKeyboard={() => (isTyping ? void loop.closeKeyboard() : loop.openKeyboard())}
    />
  );
}

interface KeyboardFieldProps {
  readonly barId: string;
  readonly loop: BrainstormLoop;
  readonly message: CallComposer;
}

/** What is typed here stays while the person talks. */
function KeyboardField({ barId, loop, message }: KeyboardFieldProps) {
  const { text } = useStore(loop.composer);
  // While a text is being sent the field remains editable, but isHeld keeps a second one from
  // being sent.
  const isSending = useStoreSelector(loop.state, (state) => state === "sending");
  return (
    <CallTextField
      barId={barId}
      message={message}
      value={text}
      onChange={loop.setKeyboardText}
      isHeld={isSending || message.sendDisabled === true}
      onSend={() => void loop.sendKeyboard()}
    />
  );
}
