import { recordCallFailure } from "@mivo/shared/report/activity";
import { reportHandledError } from "@mivo/shared/report/handled";
import { createExternalStore, type ExternalStore } from "@mivo/shared/stores/external-store";
import {
  VoiceAudioFrameSchema,
  type VoiceId,
  type VoiceLocale,
  type VoiceReply,
  VoiceReplySchema,
  type VoiceRequest,
  voiceLocaleOf,
} from "@mivo/shared/voice/contract";
import type { SpeakText, SpeechResult } from "@mivo/shared/voice/conversation";
import { type WorkingCuePhrases, workingCuePhrases } from "@mivo/shared/voice/cues";
import { bridgeOf } from "../device/bridge";
import { getTextLocale } from "../i18n/store";
import { createPcmPlayer } from "./pcm-player";
import { type VoicePreferences, voicesOf } from "./preferences";
import { SPECTRUM_FLOOR, type Spectrum } from "./spectrum";

/** What keeps a coworker from being heard, and what helps. */
export type ChatVoiceRecovery =
  /** The chosen voice is missing; with "download" all of the language are. */
  | { readonly kind: "missing" | "download"; readonly locale: VoiceLocale; readonly voice: VoiceId }
  | { readonly kind: "stopped"; readonly retry: () => Promise<SpeechResult> };

interface Utterance {
  readonly id: string;
  isCancelled: boolean;
  /** What is to be kept of it. */
  readonly frames?: Uint8Array[];
}

const refuse = <Kind extends string>(error: Kind) => ({ ok: false, error }) as const;
const CANCELLED = refuse("cancelled");
const UNAVAILABLE = refuse("unavailable");

const CUE_CACHE_LIMIT = 64;

/** The sound of what coworkers say again and again, the latest last. */
const cueAudioCache = new Map<string, readonly Uint8Array[]>();

function keepCue(key: string, frames: readonly Uint8Array[]): void {
  cueAudioCache.delete(key);
  cueAudioCache.set(key, frames);
  for (const oldest of cueAudioCache.keys()) {
    if (cueAudioCache.size <= CUE_CACHE_LIMIT) break;
    cueAudioCache.delete(oldest);
  }
}

type ChatVoice = ReturnType<typeof createChatVoice>;

/** Has one chat speak on this computer, a text at a time. */
export function createChatVoice(
  chat: string,
  request: (request: VoiceRequest) => Promise<unknown>,
  listen: (listener: (pushed: unknown) => void) => () => void,
  preferences: () => VoicePreferences,
  installed: () => readonly VoiceId[],
) {
  const player = createPcmPlayer();
  const recovery = createExternalStore<ChatVoiceRecovery | null>(null);
  let current: Utterance | null = null;

  const report = (message: string, site: string, cause: unknown) =>
    reportHandledError(new Error(message, { cause }), { site });

  const { missing, ...expected } = chooseVoice(getTextLocale(), preferences());
  const attached = request({ action: "attach", chat, ...(!missing && { expected }) }).then(
    (reply) => VoiceReplySchema.safeParse(reply).data?.ok === true,
    (error) => {
      report("Voice chat could not attach", "voice.chat-attach", error);
      return false;
    },
  );

  function play(pcm: Uint8Array): void {
    try {
      player.frame(pcm);
    } catch (error) {
      report("Voice playback frame failed", "voice.playback-frame", error);
      player.clear();
    }
  }
  const stopListening = listen((pushed) => {
    const { data: frame } = VoiceAudioFrameSchema.safeParse(pushed);
    if (!frame || !current || frame.id !== current.id) return;
    current.frames?.push(frame.pcm);
    play(frame.pcm);
  });

  /** The voice that is to speak, or what is missing for that. */
  function chooseVoice(given: string, { choices }: VoicePreferences) {
    const locale = voiceLocaleOf(given);
    const voice = choices[locale];
    const there = installed();
    if (there.includes(voice)) return { locale, voice, missing: null };
    const kind = voicesOf(locale).some((other) => there.includes(other)) ? "missing" : "download";
    return { locale, voice, missing: { kind, locale, voice } as const };
  }

  /** Runs one utterance; nothing else is said meanwhile. */
  async function utter<Result>(
    keepsFrames: boolean,
    work: (utterance: Utterance) => Promise<Result>,
  ): Promise<Result> {
    const utterance: Utterance = {
      id: crypto.randomUUID(),
      isCancelled: false,
      ...(keepsFrames && { frames: [] }),
    };
    current = utterance;
    try {
      return await work(utterance);
    } finally {
      if (current === utterance) current = null;
    }
  }

  /** Sends a text to the engine, and waits until it was heard. */
  async function sayAloud(
    utterance: Utterance,
    { locale, voice }: { readonly locale: VoiceLocale; readonly voice: VoiceId },
    text: string,
    { speed }: VoicePreferences,
  ): Promise<VoiceReply> {
    await player.start();
    if (utterance.isCancelled) return CANCELLED;
    const { id } = utterance;
    const sent = await request({ action: "speak", chat, id, text, locale, voice, speed });
    if (utterance.isCancelled) return CANCELLED;
    const reply = VoiceReplySchema.parse(sent);
    if (!reply.ok) player.clear();
    else await player.drain();
    return utterance.isCancelled ? CANCELLED : reply;
  }

  async function speak(
    text: string,
    locale: string,
    wanted: VoicePreferences = preferences(),
  ): Promise<SpeechResult> {
    if (current) return refuse("busy");
    const speaker = chooseVoice(locale, wanted);
    recovery.set(speaker.missing);
    if (speaker.missing) return refuse("missing-model");
    const offerRetry = () => {
      recordCallFailure({ stage: "playback", reason: "failed" });
      recovery.set({ kind: "stopped", retry: () => speak(text, locale, wanted) });
    };
    return utter(false, async (utterance) => {
      if (!(await attached)) {
        if (utterance.isCancelled) return CANCELLED;
        recordCallFailure({ stage: "playback", reason: "failed" });
        return UNAVAILABLE;
      }
      try {
        const reply = await sayAloud(utterance, speaker, text, wanted);
        if (!reply.ok && reply.error !== "cancelled") offerRetry();
        return reply;
      } catch (error) {
        if (utterance.isCancelled) return CANCELLED;
        report("Voice playback failed", "voice.playback", error);
        player.clear();
        offerRetry();
        return refuse("engine");
      }
    });
  }

  /** Like `speak`, for what is said often: its sound is kept, and nobody is bothered when it fails. */
  async function cue(
    text: string,
    locale: string,
    wanted: VoicePreferences = preferences(),
  ): Promise<SpeechResult> {
    if (current) return refuse("busy");
    const speaker = chooseVoice(locale, wanted);
    if (speaker.missing) return refuse("missing-model");
    const key = JSON.stringify([speaker.locale, speaker.voice, wanted.speed, text]);
    return utter(true, async (utterance) => {
      try {
        if (!(await attached)) return UNAVAILABLE;
        const known = cueAudioCache.get(key);
        if (!known) {
          const reply = await sayAloud(utterance, speaker, text, wanted);
          if (reply.ok) keepCue(key, utterance.frames ?? []);
          return reply;
        }
        keepCue(key, known);
        await player.start();
        if (utterance.isCancelled) return CANCELLED;
        for (const pcm of known) play(pcm);
        await player.drain();
        return utterance.isCancelled ? CANCELLED : { ok: true };
      } catch (error) {
        if (utterance.isCancelled) return CANCELLED;
        report("Voice cue playback failed", "voice.playback", error);
        player.clear();
        return refuse("engine");
      }
    });
  }

  function cancel(): void {
    if (!current) return;
    const { id } = current;
    current.isCancelled = true;
    current = null;
    player.clear();
    request({ action: "cancel", chat, id }).catch((error) =>
      report("Voice cancellation request failed", "voice.cancel", error),
    );
  }

  return {
    recovery: recovery as Pick<ExternalStore<ChatVoiceRecovery | null>, "getSnapshot" | "subscribe">,
    spectrum: player.spectrum as Pick<ExternalStore<Spectrum>, "getSnapshot" | "subscribe">,
    level: player.level,
    speak,
    cue,
    /** Speaks with what is chosen now, whatever is chosen later. */
    prepare(locale: string): SpeakText {
      const wanted = preferences();
      return (text) => speakInChat(chat, text, locale, wanted);
    },
    cancel,
    close(): void {
      recovery.set(null);
      cancel();
      stopListening();
      player.close();
      request({ action: "detach", chat }).catch((error) =>
        report("Voice chat could not detach", "voice.chat-detach", error),
      );
    },
  };
}

/** The chats that can speak. */
const chatVoices = new Map<string, ChatVoice>();

/** Lets a chat speak until it is closed; null where there is no voice. */
export function openChatVoice(
  chat: string,
  preferences: () => VoicePreferences,
  installed: () => readonly VoiceId[],
): (Pick<ChatVoice, "recovery"> & { readonly close: () => void }) | null {
  const bridge = bridgeOf();
  if (!bridge?.voice || !bridge.onVoice) return null;
  chatVoices.get(chat)?.close();
  const voice = createChatVoice(chat, bridge.voice, bridge.onVoice, preferences, installed);
  chatVoices.set(chat, voice);
  return {
    recovery: voice.recovery,
    close() {
      if (chatVoices.get(chat) !== voice) return;
      voice.close();
      chatVoices.delete(chat);
    },
  };
}

const unavailable: SpeakText = async () => UNAVAILABLE;

export const speakInChat = (
  chat: string,
  text: string,
  locale: string,
  preferences: VoicePreferences,
): Promise<SpeechResult> => chatVoices.get(chat)?.speak(text, locale, preferences) ?? unavailable(text);

export const prepareChatVoice = (chat: string, locale: string): SpeakText =>
  chatVoices.get(chat)?.prepare(locale) ?? unavailable;

/** What the chat's coworker says while the person waits. */
export const chatVoiceCues = (
  chat: string,
  locale: VoiceLocale,
  helper = false,
): WorkingCuePhrases & { readonly speak: SpeakText } => ({
  ...workingCuePhrases(locale, helper),
  speak: (text) => chatVoices.get(chat)?.cue(text, locale) ?? unavailable(text),
});

export const cancelChatVoice = (chat: string): void => chatVoices.get(chat)?.cancel();

const SILENCE = createExternalStore(SPECTRUM_FLOOR);

export const chatVoiceSpectrum = (chat: string | null): ChatVoice["spectrum"] =>
  (chat === null ? undefined : chatVoices.get(chat))?.spectrum ?? SILENCE;

export const chatVoiceLevel = (chat: string): number => chatVoices.get(chat)?.level() ?? 0;
