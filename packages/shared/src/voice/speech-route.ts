import type {
  DictationSpeechReply,
  DictationSpeechRequest,
  DictationVadRequest,
} from "../dictation/contract";

/** The way to the speech engine: over the bridge for the page, directly for a phone call. */
export interface SpeechRoute {
  readonly dictationSpeech: (
    request: DictationSpeechRequest | DictationVadRequest,
  ) => Promise<DictationSpeechReply>;
  /** Hears which sessions the engine's side ended by itself. */
  readonly onDictationSpeechCancel: (listener: (sessionId: string) => void) => () => void;
}

export const CALL_SITE = { site: "voice.brainstorm" } as const;
