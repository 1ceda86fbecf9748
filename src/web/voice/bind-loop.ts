/*
 * Connects the shared brainstorm loop to one chat and to this device. Sound goes from the
 * microphone to a speech detector that was given the loop's frame callback, and transcription uses
 * the same bridge route. The chat's voice and cues serve the other direction. What the caller
 * provides for the chat is passed on to the loop as it is.
 */
import type { MivoBridge } from "@mivo/shared/bridge/members";
import { dictationRequests } from "@mivo/shared/bridge/requests/dictation";
import { VAD_FRAME_SAMPLES } from "@mivo/shared/dictation/contract";
import { reportHandledError } from "@mivo/shared/report/handled";
import {
  type BrainstormCollaborators,
  type BrainstormLoop,
  createBrainstormLoop,
} from "@mivo/shared/voice/conversation";
import { createLocalTranscription } from "@mivo/shared/voice/local-transcription";
import { detectSpeechWhenLoaded } from "@mivo/shared/voice/speech-detection";
import type { SpeechRoute } from "@mivo/shared/voice/speech-route";
import { askBridge } from "../device/bridge";
import { getTextLocale } from "../i18n/store";
import { cancelChatVoice, chatVoiceCues, prepareChatVoice } from "./chat-voice";
import { playDictationChime } from "./chime";
import { captureMicrophone } from "./microphone";

interface FromChat
  extends Pick<
    BrainstormCollaborators,
    "send" | "open" | "failure" | "helperWorking" | "waitsForPerson" | "progress"
  > {
  /** From now on the person is heard. */
  readonly connected: () => void;
}

/** Holds the calls of one chat, with this computer's microphone, ears and voice. */
export function bindBrainstormLoop(
  bridge: MivoBridge,
  chat: string,
  replyLanguage: Promise<string | undefined>,
  fromChat: FromChat,
): BrainstormLoop {
  // Shared by speech detection and transcription, so both send their requests over the same
  // bridge.
  const route: SpeechRoute = {
    dictationSpeech: (request) => askBridge(bridge, dictationRequests.dictationSpeech, request),
    onDictationSpeechCancel: bridge.onDictationSpeechCancel,
  };
  return createBrainstormLoop({
    ...fromChat,
    // The detector is awaited first because the microphone capture needs its scoring function.
    // Both get the signal, so that an abort reaches either step.
    async capture(onFrame, signal, onMeter, onBargeIn, onFailure, stats) {
      const score = await detectSpeechWhenLoaded(
        route,
        signal,
        onFrame,
        () => onFailure(),
        reportHandledError,
        stats,
      );
      // A lost microphone is named with stage and reason, whereas a failure of the detector is
      // passed on without details.
      const lose = () => onFailure({ stage: "mic_open", reason: "failed" });
      await captureMicrophone(score, lose, signal, undefined, onMeter, {
        samples: VAD_FRAME_SAMPLES,
        // Without it the coworker would interrupt itself.
        echoCancellation: onBargeIn,
      });
      // The call may have been aborted while the microphone was opening; it must not count as
      // connected then.
      if (!signal.aborted) fromChat.connected();
    },
    transcribe: (onFailure) => createLocalTranscription(route, onFailure),
    prepareVoice: (locale) => prepareChatVoice(chat, locale),
    cancelVoice: () => cancelChatVoice(chat),
    prepareCues: (locale, helper) => chatVoiceCues(chat, locale, helper),
    now: Date.now,
    // Hands back a function that cancels the timer, so the loop never handles a timer id.
    schedule(run, ms) {
      const timer = setTimeout(run, ms);
      return () => clearTimeout(timer);
    },
    languages: replyLanguage.then((profile) => ({ profile, app: getTextLocale() })),
    ready: playDictationChime,
  });
}
