/*
 * Checks whether a phone call can be taken and, if so, returns the voice engine's executable with
 * a function that starts the conversation. The chat is read first, then come the busy state and
 * dictation; after that, dictation mode needs only the engine, while the other also needs a voice,
 * a connection and the number of the chat's newest event. The abort signal and the account are
 * checked again after the waits, and a change in either gives null.
 */
import { VOICES_BY_LOCALE, type VoiceId, type VoiceLocale, voiceLocaleOf } from "@mivo/shared/voice/contract";
import { currentLocale } from "../app/locale";
import type { Dictation } from "../dictation/create-dictation";
import type { VoiceEngine } from "../voice/engine";
import type { VoiceInstaller } from "../voice/installer";
import { type PhoneRuntime, readChatForCall } from "./chat";
import { type BrainstormSide, type CallLine, runPhoneConversation } from "./conversation";
import type { PhoneCallHandlers } from "./listener";
import { watchSessionStream } from "./session-watch";

interface AdmissionOptions {
  /** Null until the main process has a client of the Runtime. */
  readonly runtime: () => PhoneRuntime | null;
  readonly dictation: Pick<Dictation, "phoneReady" | "phoneSpeech">;
  readonly voice: Pick<VoiceInstaller, "ensureEngine" | "status">;
  /** What speaks in one call. */
  readonly createSpeech: () => VoiceEngine;
}

const speaks = (installed: readonly VoiceId[], locale: VoiceLocale) =>
  VOICES_BY_LOCALE[locale].some((voice) => installed.includes(voice));

/** Decides whether a call can be held here now, and gets ready for it. */
export function admitPhoneCall({
  runtime: currentRuntime,
  dictation,
  voice,
  createSpeech,
}: AdmissionOptions): PhoneCallHandlers["admit"] {
  return async ({ chat_id, mode, reply_locale }, signal, isBusy) => {
    const runtime = currentRuntime();
    if (!runtime) return null;
    const scope = runtime.accountScope();
    const isGone = () => signal.aborted || runtime.accountScope() !== scope;

    const chat = await readChatForCall(runtime, chat_id, signal);
    if (!chat || isGone()) return null;
    // Comes after the chat has been read, so a call for a chat that cannot be had gets null even
    // while busy.
    if (isBusy) return "busy";
    if (!dictation.phoneReady()) return "speech_not_ready";

    if (mode === "dictation") {
      const executable = await voice.ensureEngine();
      if (isGone()) return null;
      if (executable === null) return "speech_not_ready";
      const locale = voiceLocaleOf(currentLocale());
      return { executable, start: (line) => runPhoneConversation(mode, line, dictation, locale, null) };
    }

    const [{ installed }, connection, tail] = await Promise.all([
      voice.status(),
      runtime.connection(),
      chat.tail(),
    ]);
    if (isGone()) return null;
    // Without a reply locale one installed voice of any kind is enough; with one, a voice of that
    // locale must be installed.
    if (installed.length === 0 || (reply_locale && !speaks(installed, reply_locale)))
      return "voice_not_ready";
    if (tail === null || "error" in connection) return null;
    const executable = await voice.ensureEngine();
    if (isGone()) return null;
    if (executable === null) return "voice_not_ready";

    const start = (line: CallLine) => {
      chat.wake();
      const watch = watchSessionStream(connection, chat.status, tail, line.end);
      const coworker: BrainstormSide = {
        installed,
        watch,
        engine: createSpeech(),
        // Takes the state at the moment of sending, since chat.send picks the tool for the message
        // by it.
        send: (text, key) => chat.send(text, key, watch.status().state),
      };
      const locale = reply_locale ?? voiceLocaleOf(currentLocale());
      return runPhoneConversation(mode, line, dictation, locale, coworker);
    };
    return { executable, start };
  };
}
