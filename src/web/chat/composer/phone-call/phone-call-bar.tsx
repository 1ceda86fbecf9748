import type { CallState } from "@mivo/shared/voice/conversation";
import { useCallback, useEffect, useId, useMemo, useRef } from "react";
import { COMPOSER_BUTTON, SpectrumMeter } from "../../../dictation/mic-controls";
import type { MessageKey } from "../../../i18n/catalogs/en/index";
import { useI18n } from "../../../i18n/use-i18n";
import { BaseButton } from "../../../ui/button";
import { Icon } from "../../../ui/icon";
import type { IconName } from "../../../ui/icons";
import { TalkingMascot } from "../../../ui/mascot/talking-mascot";
import { ComposerHint } from "../hint";
import type { ComposerProps } from "../input";
import { useEnterKeyMode, useSendKey } from "../send-key";
import type { PhoneCallView } from "./controls";
import type { PhoneCall } from "./use-phone-call";

interface PhoneCallBarProps {
  readonly phone: PhoneCall;
  readonly agent: string;
  readonly message: ComposerProps;
}

type Shown = "keyboard" | "connecting" | "reconnecting" | "speaking" | "listening";

function shownOf({ session, keyboard }: PhoneCallView): Shown {
  if (keyboard) return "keyboard";
  const state = session?.state;
  return state === "connecting" || state === "reconnecting" || state === "speaking" ? state : "listening";
}

const STATUS: Readonly<Record<Shown, { readonly icon: IconName; readonly text: MessageKey }>> = {
  keyboard: { icon: "keyboard", text: "brainstorm.voice.paused" },
  connecting: { icon: "loader", text: "voice.phone.connecting" },
  reconnecting: { icon: "loader", text: "voice.phone.reconnecting" },
  speaking: { icon: "speaker", text: "brainstorm.voice.speaking" },
  listening: { icon: "mic", text: "dictation.mic.listening" },
};

/** So the mascot sees the call. */
function mascotState({ session, keyboard }: PhoneCallView): CallState {
  if (keyboard) return "paused";
  const state = session?.state;
  if (state === "connecting" || state === "reconnecting") return "idle";
  return state === "speaking" || state === "thinking" ? state : "listening";
}

/** Silence lies a little above nothing. */
const QUIET_LEVEL = 0.14;

/** Stands in the message box's place while the person talks with the coworker from their phone. */
export function PhoneCallBar({ phone, agent, message }: PhoneCallBarProps) {
  const { text } = useI18n();
  const { controls, keyboard, remote } = phone;
  const { view, playback } = controls;
  const fieldId = useId();
  const hintId = useId();
  const enterMode = useEnterKeyMode();
  const shown = shownOf(phone);
  const { icon, text: status } = STATUS[shown];
  const isConnecting = icon === "loader";
  const isSpeaking = shown === "speaking";
  const state = useMemo(
    () => ({ subscribe: view.subscribe, getSnapshot: () => mascotState(view.getSnapshot()) }),
    [view],
  );
  const level = useCallback(() => Math.max(...playback.getSnapshot()) - QUIET_LEVEL, [playback]);
  const { focusRequest = null, mode, modeKey = "", aside } = message;
  const answered = useRef(focusRequest);
  useEffect(() => {
    if (answered.current === focusRequest) return;
    answered.current = focusRequest;
    if (!view.getSnapshot().keyboard) controls.toggleKeyboard();
  }, [controls, view, focusRequest]);

  return (
    <div className="flex min-w-0 flex-col gap-space-6">
      <div
        data-toast-floor
        className="relative flex min-w-0 flex-col gap-space-4 rounded-xl border border-control bg-surface p-space-4 transition-colors duration-(--duration-fast) ease-out focus-within:border-focus-ring"
      >
        <div
          aria-hidden="true"
          className="pointer-events-none absolute right-space-20 bottom-full h-illustration-peek-clip overflow-hidden"
        >
          <TalkingMascot state={state} playbackLevel={level} />
        </div>
        {remote && <RemoteVoice stream={remote} />}
        {keyboard && (
          <TypingPanel id={fieldId} hintId={hintId} message={message} onSent={controls.toggleKeyboard} />
        )}
        <div className="flex items-center gap-space-4">
          <div className="flex min-w-0 flex-1 items-center gap-space-8 px-space-10 text-body text-secondary leading-composer-line">
            <Icon
              name={icon}
              className={isConnecting ? "animate-spin" : keyboard ? "" : "text-accent-text"}
            />
            <span role="status" className="truncate">
              {text(status, { agent })}
            </span>
            {!isConnecting && !keyboard && (
              <SpectrumMeter
                label={text(isSpeaking ? "brainstorm.voice.playback" : "dictation.mic.meter", { agent })}
                spectrum={isSpeaking ? playback : controls.microphone}
              />
            )}
          </div>
          <BaseButton
            track="brainstorm.voice.keyboard"
            label={text("brainstorm.voice.keyboard")}
            title={text(
              keyboard ? "brainstorm.voice.keyboardCloseTooltip" : "brainstorm.voice.keyboardTooltip",
            )}
            pressed={keyboard}
            {...(keyboard && { controls: fieldId })}
            onClick={controls.toggleKeyboard}
            className={`${COMPOSER_BUTTON.shape} ${COMPOSER_BUTTON.quiet} aria-pressed:bg-raised aria-pressed:text-primary`}
          >
            <Icon name="keyboard" size={18} />
          </BaseButton>
          <BaseButton
            track="brainstorm.voice.turnOff"
            label={text("brainstorm.voice.turnOff")}
            title={text("brainstorm.voice.turnOffTooltip")}
            onClick={controls.stop}
            className={`${COMPOSER_BUTTON.shape} ${COMPOSER_BUTTON.strong}`}
          >
            <Icon name="phone-off" size={18} />
          </BaseButton>
        </div>
      </div>
      {!isConnecting && (
        <ComposerHint {...{ hintId, mode, modeKey, aside }} enterMode={enterMode} keyHint={false} />
      )}
    </div>
  );
}

function RemoteVoice({ stream }: { readonly stream: MediaStream }) {
  const player = useRef<HTMLAudioElement>(null);
  useEffect(() => {
    if (player.current) player.current.srcObject = stream;
  }, [stream]);
  // biome-ignore lint/a11y/useMediaCaption: what is said stands in the chat.
  return <audio ref={player} autoPlay hidden />;
}

interface TypingPanelProps {
  readonly id: string;
  readonly hintId: string;
  readonly message: ComposerProps;
  readonly onSent: () => void;
}

function TypingPanel({ id, hintId, message, onSent }: TypingPanelProps) {
  const { value, label, placeholder, sendLabel, sendTitle, sendDisabled = false, onChange } = message;
  const blocked = sendDisabled || value.trim() === "";
  const send = () => {
    message.onSend();
    onSent();
  };
  const { keySend } = useSendKey({ blocked, onSend: send });
  const field = useRef<HTMLTextAreaElement>(null);
  useEffect(() => field.current?.focus({ preventScroll: true }), []);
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
        onChange={({ target }) => onChange(target.value, target.selectionEnd)}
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
