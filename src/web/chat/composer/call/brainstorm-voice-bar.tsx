import type { BrainstormLoop, CallState } from "@mivo/shared/voice/conversation";
import { useCallback, useEffect, useId, useRef } from "react";
import { COMPOSER_BUTTON, SpectrumMeter } from "../../../dictation/mic-controls";
import { useStore, useStoreSelector } from "../../../hooks/use-store";
import type { MessageKey } from "../../../i18n/catalogs/en/index";
import { useI18n } from "../../../i18n/use-i18n";
import { BaseButton } from "../../../ui/button";
import { Icon } from "../../../ui/icon";
import type { IconName } from "../../../ui/icons";
import { TalkingMascot } from "../../../ui/mascot/talking-mascot";
import { chatVoiceLevel, chatVoiceSpectrum } from "../../../voice/chat-voice";
import { SPECTRUM_FLOOR } from "../../../voice/spectrum";
import { ComposerHint } from "../hint";
import type { ComposerProps } from "../input";
import { useEnterKeyMode, useSendKey } from "../send-key";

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
> & {
  /** The person asked to write, not only for their place back. */
  readonly opensKeyboard: boolean;
};

interface BrainstormVoiceBarProps {
  readonly loop: BrainstormLoop;
  /** The person can be heard. */
  readonly isConnected: boolean;
  readonly message: CallComposer;
  readonly chat: string;
  readonly agent: string;
  readonly onEnd: () => void;
}

type Shown = "connecting" | "keyboard" | "sending" | "speaking" | "listening";

const shownState = (isConnected: boolean, isTyping: boolean, state: CallState): Shown => {
  if (isTyping) return "keyboard";
  if (state === "speaking") return state;
  if (!isConnected) return "connecting";
  return state === "sending" ? state : "listening";
};

const STATUS: Readonly<Record<Shown, { readonly icon: IconName; readonly text: MessageKey }>> = {
  connecting: { icon: "loader", text: "settings.web.connecting" },
  keyboard: { icon: "keyboard", text: "brainstorm.voice.paused" },
  sending: { icon: "loader", text: "dictation.mic.transcribing" },
  speaking: { icon: "speaker", text: "brainstorm.voice.speaking" },
  listening: { icon: "mic", text: "dictation.mic.listening" },
};

const SILENCE = { getSnapshot: () => SPECTRUM_FLOOR, subscribe: () => () => {} };

/** Stands in the message box's place during a call. */
export function BrainstormVoiceBar({
  loop,
  isConnected,
  message,
  chat,
  agent,
  onEnd,
}: BrainstormVoiceBarProps) {
  const { text } = useI18n();
  const state = useStore(loop.state);
  const isTyping = useStoreSelector(loop.composer, ({ view }) => view === "keyboard");
  const hintId = useId();
  const level = useCallback(() => chatVoiceLevel(chat), [chat]);
  const shown = shownState(isConnected, isTyping, state);
  const { icon, text: status } = STATUS[shown];
  const spectrum = isTyping ? SILENCE : shown === "speaking" ? chatVoiceSpectrum(chat) : loop.meter;
  const { focusRequest = null, opensKeyboard } = message;
  const answered = useRef(focusRequest);
  useEffect(() => {
    if (answered.current === focusRequest) return;
    answered.current = focusRequest;
    if (opensKeyboard) loop.openKeyboard();
  }, [loop, focusRequest, opensKeyboard]);

  return (
    <div data-in-call className="flex min-w-0 flex-col">
      <div aria-hidden="true" className="flex justify-end px-space-20">
        {/* Placed by none of the boxes around it, so that it may look out over their edge. */}
        <div className="pointer-events-none absolute h-illustration-peek-clip -translate-y-full overflow-hidden">
          <TalkingMascot state={loop.state} playbackLevel={level} />
        </div>
      </div>
      <div
        data-toast-floor
        className="mb-space-6 flex min-w-0 flex-col gap-space-4 rounded-xl border border-control bg-surface p-space-4 transition-colors duration-(--duration-fast) ease-out focus-within:border-focus-ring"
      >
        {isTyping && <KeyboardField id={`${hintId}-field`} loop={loop} message={message} hintId={hintId} />}
        <div className="flex items-center gap-space-4">
          <div className="flex min-w-0 flex-1 items-center gap-space-8 px-space-10 text-body text-secondary leading-composer-line">
            <Icon
              name={icon}
              className={icon === "loader" ? "animate-spin" : isTyping ? "" : "text-accent-text"}
            />
            <span role="status" className="truncate">
              {text(status, { agent })}
            </span>
            <span className={isTyping ? "opacity-50" : ""}>
              <SpectrumMeter
                label={text(shown === "speaking" ? "brainstorm.voice.playback" : "dictation.mic.meter", {
                  agent,
                })}
                spectrum={spectrum}
              />
            </span>
          </div>
          <KeyboardToggle isTyping={isTyping} loop={loop} controls={`${hintId}-field`} />
          <BaseButton
            track="brainstorm.voice.turnOff"
            label={text("brainstorm.voice.turnOff")}
            title={text("brainstorm.voice.turnOffTooltip")}
            {...(!isTyping && { keyShortcuts: "Escape" })}
            onClick={onEnd}
            className={`${COMPOSER_BUTTON.shape} bg-danger text-canvas enabled:hover:opacity-90`}
          >
            <Icon name="phone-off" size={18} />
          </BaseButton>
        </div>
      </div>
      <CallFooter hintId={hintId} message={message} />
    </div>
  );
}

function CallFooter({ hintId, message }: { readonly hintId: string; readonly message: CallComposer }) {
  const { mode, modeKey = "", aside } = message;
  return <ComposerHint {...{ hintId, mode, modeKey, aside }} enterMode={useEnterKeyMode()} keyHint={false} />;
}

interface KeyboardToggleProps {
  readonly isTyping: boolean;
  readonly loop: BrainstormLoop;
  readonly controls: string;
}

function KeyboardToggle({ isTyping, loop, controls }: KeyboardToggleProps) {
  const { text } = useI18n();
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (!isTyping) return;
    // The text field had the focus and is gone.
    return () => button.current?.focus({ preventScroll: true });
  }, [isTyping]);
  return (
    <BaseButton
      ref={button}
      track="brainstorm.voice.keyboard"
      label={text("brainstorm.voice.keyboard")}
      title={text(isTyping ? "brainstorm.voice.keyboardCloseTooltip" : "brainstorm.voice.keyboardTooltip")}
      pressed={isTyping}
      {...(isTyping && { controls, keyShortcuts: "Escape" })}
      onClick={() => (isTyping ? void loop.closeKeyboard() : loop.openKeyboard())}
      className={`${COMPOSER_BUTTON.shape} ${COMPOSER_BUTTON.quiet} aria-pressed:bg-raised aria-pressed:text-primary`}
    >
      <Icon name="keyboard" size={18} />
    </BaseButton>
  );
}

interface KeyboardFieldProps {
  readonly id: string;
  readonly loop: BrainstormLoop;
  readonly message: CallComposer;
  readonly hintId: string;
}

/** Where the person types in a call; what they type stays while they talk. */
function KeyboardField({ id, loop, message, hintId }: KeyboardFieldProps) {
  const { text: value } = useStore(loop.composer);
  const isSending = useStoreSelector(loop.state, (state) => state === "sending");
  const { label, placeholder, sendLabel, sendTitle, sendDisabled = false, focusRequest } = message;
  const blocked = value.trim() === "" || isSending || sendDisabled;
  const send = () => void loop.sendKeyboard();
  const { keySend } = useSendKey({ blocked, onSend: send });
  const field = useRef<HTMLTextAreaElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each request asks anew.
  useEffect(() => {
    const end = field.current?.value.length ?? 0;
    field.current?.focus({ preventScroll: true });
    field.current?.setSelectionRange(end, end);
  }, [focusRequest]);
  return (
    <div className="flex min-w-0 items-end gap-space-4">
      <textarea
        ref={field}
        id={id}
        rows={1}
        value={value}
        aria-label={label}
        aria-describedby={hintId}
        placeholder={placeholder}
        onChange={({ target }) => loop.setKeyboardText(target.value)}
        onKeyDown={keySend}
        className="my-[calc((var(--spacing-control)-var(--spacing-composer-line))/2)] field-sizing-content max-h-[calc(8*var(--spacing-composer-line))] min-w-0 flex-1 resize-none overflow-y-auto bg-transparent px-space-10 text-body text-primary leading-composer-line outline-none placeholder:text-secondary pointer-coarse:text-field-touch"
      />
      <BaseButton
        track="chat.composer.send"
        label={sendLabel}
        title={sendTitle ?? sendLabel}
        disabled={blocked}
        onClick={send}
        className={`${COMPOSER_BUTTON.shape} ${COMPOSER_BUTTON.strong}`}
      >
        <Icon name="arrow-up" size={18} />
      </BaseButton>
    </div>
  );
}
