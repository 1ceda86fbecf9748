import type { CallState } from "@mivo/shared/voice/conversation";
import { useCallback, useEffect, useId, useMemo, useRef } from "react";
import { CALL_STATUS, CallBar, CallTextField, useWriteRequests } from "../call/call-bar";
import type { ComposerProps } from "../input";
import type { PhoneCallView } from "./controls";
import type { PhoneCall } from "./use-phone-call";

interface PhoneCallBarProps {
  readonly phone: PhoneCall;
  readonly agent: string;
  readonly message: ComposerProps;
}

const STATUS = {
  ...CALL_STATUS,
  connecting: { icon: "loader", text: "voice.phone.connecting" },
  reconnecting: { icon: "loader", text: "voice.phone.reconnecting" },
} as const;

function shownOf({ session, keyboard }: PhoneCallView): keyof typeof STATUS {
  if (keyboard) return "keyboard";
  const state = session?.state;
  return state === "connecting" || state === "reconnecting" || state === "speaking" ? state : "listening";
}

/** So the mascot sees the call. */
function mascotState({ session, keyboard }: PhoneCallView): CallState {
  if (keyboard) return "paused";
  const state = session?.state;
  if (state === "connecting" || state === "reconnecting") return "idle";
  return state === "speaking" || state === "thinking" ? state : "listening";
}

/** Silence lies a little above nothing. */
const QUIET_LEVEL = 0.14;

/** A call that the person holds from their phone. */
export function PhoneCallBar({ phone, agent, message }: PhoneCallBarProps) {
  const { controls, keyboard, remote } = phone;
  const { view, playback, microphone } = controls;
  const id = useId();
  const shown = shownOf(phone);
  const status = STATUS[shown];
  const isConnecting = status.icon === "loader";
  const state = useMemo(
    () => ({ subscribe: view.subscribe, getSnapshot: () => mascotState(view.getSnapshot()) }),
    [view],
  );
  const playbackLevel = useCallback(() => Math.max(...playback.getSnapshot()) - QUIET_LEVEL, [playback]);
  useWriteRequests(message.focusRequest, () => {
    if (!view.getSnapshot().keyboard) controls.toggleKeyboard();
  });
  const send = () => {
    message.onSend();
    controls.toggleKeyboard();
  };

  return (
    <>
      <CallBar
        id={id}
        agent={agent}
        message={message}
        status={status}
        meter={
          isConnecting || keyboard
            ? null
            : shown === "speaking"
              ? { label: "brainstorm.voice.playback", spectrum: playback }
              : { label: "dictation.mic.meter", spectrum: microphone }
        }
        mascot={{ state, playbackLevel }}
        hasFooter={!isConnecting}
        field={
          keyboard ? (
            <CallTextField
              barId={id}
              message={message}
              value={message.value}
              onChange={message.onChange}
              isHeld={message.sendDisabled === true}
              onSend={send}
            />
          ) : null
        }
        onKeyboard={controls.toggleKeyboard}
        onEnd={controls.stop}
      />
      {remote && <RemoteVoice stream={remote} />}
    </>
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
