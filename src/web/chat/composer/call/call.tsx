/*
 * Joins a begun call to the bar that shows it. The fields of the call and both callbacks go into
 * useBrainstormCall, and all that it returns is spread into BrainstormVoiceBar, so it has to
 * supply loop and isConnected.
 */
import { useVoiceModel } from "../../../voice/model-controls";
import { VoiceChatNotice } from "../../../voice/voice-chat-notice";
import { useOpenChat } from "../../open/open-chat";
import { BrainstormVoiceBar, type CallComposer } from "./brainstorm-voice-bar";
import type { BegunCall } from "./chat-call";
import { useBrainstormCall } from "./use-brainstorm-call";

interface BrainstormCallProps {
  readonly call: BegunCall;
  readonly message: CallComposer;
  readonly onEnd: () => void;
  /** Begins another call. */
  readonly again: () => void;
}

/** A call with the open chat's coworker; it lasts as long as this is drawn. */
export function BrainstormCall({ call, message, onEnd, again }: BrainstormCallProps) {
  const { chatId, source } = useOpenChat();
  // The notice is drawn once there is a voice model; until its status is known, the list of
  // installed voices is empty. Its repeat acts on the same loop as the bar.
  const voice = useVoiceModel();
  const connection = useBrainstormCall({ ...call, onEnd, again });
  return (
    <>
      {voice && (
        <VoiceChatNotice
          chat={chatId}
          voice={voice}
          installed={voice.status?.installed ?? []}
          repeat={connection.loop.repeat}
        />
      )}
      <BrainstormVoiceBar
        {...connection}
        message={message}
        onEnd={onEnd}
        chat={chatId}
        agent={source.agent}
      />
    </>
  );
}
