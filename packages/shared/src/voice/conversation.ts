import { DICTATION_RECORDING_SAMPLE_LIMIT } from "../dictation/contract";
import type { CallFailureData } from "../report/breadcrumbs";
import { type HandledReporter, reportHandledError } from "../report/handled";
import { createExternalStore, type ReadableStore } from "../stores/external-store";
import { type VoiceLocale, type VoiceReply, voiceLocaleOf } from "./contract";
import {
  type CueState,
  createStillPhrasePicker,
  cueReadyAt,
  FIRST_CUE_DELAY_MS,
  freshCueState,
  LATER_CUE_DELAY_MS,
  nextCueDelay,
  type ProgressItem,
  progressCueText,
  STILL_CUE_LIMIT,
  untoldProgress,
  type WorkingCuePhrases,
} from "./cues";
import { SPECTRUM_FLOOR, type Spectrum } from "./spectrum";
import { voiceLevelAbove } from "./speech-detection";
import { type GivenText, replyLocale, speakableSentences } from "./spoken-text";

// One spoken conversation with a coworker, on the computer or from a phone. Each step that has waited looks whether the
// call, the capture or the reply for which it began is still the current one, and does nothing if not.

export type CallState =
  | "idle"
  | "listening"
  /** The person types, and no reply is awaited. */
  | "paused"
  /** A reply is awaited. */
  | "thinking"
  | "sending"
  | "speaking"
  | "error";

export interface VoiceComposerState {
  readonly view: "off" | "voice" | "keyboard";
  /** What the person types; it stays while they talk. */
  readonly text: string;
}

export const VOICE_TEXT_OFF: VoiceComposerState = { view: "off", text: "" };

/** So long a silence ends what the person says. */
export const TURN_SILENCE_MS = 1500;
const SAMPLES_PER_MS = 16;
const TURN_SILENCE_SAMPLES = TURN_SILENCE_MS * SAMPLES_PER_MS;

/** Mono sound at 16000 samples a second, each from -1 to 1. */
type SoundFrame = readonly number[];

/** How speech detection did in one call; the object also stands for the call. */
export interface VadCaptureStats {
  reportedBacklog: boolean;
  framesScored: number;
}

export interface Transcription {
  feed(pcm: SoundFrame): void;
  finish(): Promise<string>;
  cancel(): void;
}

export type SpeechResult = VoiceReply | { readonly ok: false; readonly error: "missing-model" };
export type SpeakText = (text: string) => Promise<SpeechResult>;

/** What a call needs of the half in which it runs. */
export interface BrainstormCollaborators {
  /** Settles once the microphone is heard; fails with a `NotAllowedError` where that is refused. */
  readonly capture: (
    onFrame: (pcm: SoundFrame, probability: number) => void,
    signal: AbortSignal,
    onMeter: (spectrum: Spectrum) => void,
    /** Whether the person may interrupt, without the coworker interrupting itself. */
    onBargeIn: (isAllowed: boolean) => void,
    /** The call ends; without a failure of its own because the sound could not be followed. */
    onFailure: (failure?: CallFailureData) => void,
    stats: VadCaptureStats,
  ) => Promise<void>;
  /** An interruption begins with the frame before it, too. */
  readonly bargeInPreRoll?: boolean;
  readonly transcribe: (onFailure: () => void) => Transcription;
  /** Sends what the person said or typed; false where that was refused. */
  readonly send?: (text: string, key: string) => Promise<boolean>;
  /** Asks the coworker to speak first. */
  readonly open?: (locale: VoiceLocale, key: string) => Promise<boolean>;
  /** Takes the texts in place of the coworker. */
  readonly dictate?: (text: string) => void;
  readonly prepareVoice: (locale: VoiceLocale) => SpeakText;
  readonly cancelVoice: () => void;
  readonly prepareCues: (
    locale: VoiceLocale,
    helper: boolean,
  ) => WorkingCuePhrases & { readonly speak: SpeakText };
  readonly helperWorking?: () => boolean;
  /** The coworker cannot go on without an answer, so nobody is told that it works. */
  readonly waitsForPerson: () => boolean;
  readonly progress?: () => readonly ProgressItem[];
  readonly now: () => number;
  /** Calls back once, unless the returned function is called first. */
  readonly schedule: (run: () => void, ms: number) => () => void;
  /** The coworker's language and the application's. */
  readonly languages: Promise<{ readonly profile?: string | undefined; readonly app?: string | undefined }>;
  /** The person can begin to talk. */
  readonly ready: () => void;
  /** The call has ended by itself. */
  readonly failure: (failure: CallFailureData) => void;
  readonly report?: HandledReporter;
  readonly speechStarted?: (interrupting: boolean, hadPreRoll: boolean) => void;
  readonly endOfSpeech?: (silenceMs: number) => void;
  readonly transcribed?: (hasText: boolean) => void;
  readonly replyText?: () => void;
}

/** What the person is saying. */
interface Turn {
  readonly transcription: Transcription;
  samples: number;
  silence: number;
}

interface Sentence {
  readonly text: string;
  readonly voice: Promise<SpeakText>;
}

interface SpokenReply extends CueState {
  /** The message that asked for it; null where none of this call did. */
  readonly key: string | null;
  /** The chat has that message. What comes before it answers something else. */
  admitted: boolean;
  /** By message: what of it was taken. */
  readonly blocks: Map<string, GivenText>;
  /** Speaks the whole reply, once there is any of it. */
  voice: Promise<SpeakText> | null;
  readonly sentences: Sentence[];
  playing: boolean;
  /** The coworker's turn has ended. */
  done: boolean;
  waitForHelpers: boolean;
  /** Speaking failed. */
  muted: boolean;
  cueTimer: { readonly due: number; readonly cancel: () => void } | null;
}

export interface BrainstormLoop {
  readonly state: ReadableStore<CallState>;
  readonly meter: ReadableStore<Spectrum>;
  readonly composer: ReadableStore<VoiceComposerState>;
  /** `thinking`: the coworker is at work already. `open`: it speaks first. */
  readonly start: (thinking?: boolean, open?: boolean) => Promise<void>;
  readonly stop: () => void;
  /** Ends what is being said, and settles once that is dealt with. */
  readonly flushDictation: () => Promise<void>;
  readonly openKeyboard: () => void;
  readonly closeKeyboard: () => Promise<void>;
  readonly setKeyboardText: (text: string) => void;
  /** Gives whether the text was sent. */
  readonly sendKeyboard: () => Promise<boolean>;
  /** The chat has a message of the person. */
  readonly admitReply: (key: string | null | undefined) => void;
  /** The coworker begins by itself. Gives whether that is spoken. */
  readonly admitPushedReply: () => boolean;
  /** What a message of the coworker says until now. */
  readonly block: (messageId: string, text: string, final: boolean) => void;
  readonly finishReply: (waitForHelpers?: boolean) => void;
  /** Somebody stopped the coworker: nothing more is said of what it has written. */
  readonly silenceReply: () => void;
  /** Says once more what could not be heard, and then what came after it. Like any other words, these can be interrupted. */
  readonly repeat: (speak: () => Promise<SpeechResult>) => void;
  readonly progressChanged: () => void;
  /** Helpers went to work again after the turn had ended. */
  readonly reopenHelperWait: () => void;
  readonly settleHelperWait: (check?: () => boolean) => void;
}

export function createBrainstormLoop(collaborators: BrainstormCollaborators): BrainstormLoop {
  const { cancelVoice, now, languages, report = reportHandledError } = collaborators;
  const state = createExternalStore<CallState>("idle");
  const meter = createExternalStore<Spectrum>(SPECTRUM_FLOOR);
  const composer = createExternalStore<VoiceComposerState>(VOICE_TEXT_OFF);
  const pickStillPhrase = createStillPhrasePicker();

  let call: VadCaptureStats | null = null;
  let capture: AbortController | null = null;
  let isBargeInAllowed = false;
  /** Being heard, or on its way to text. */
  let turn: Turn | null = null;
  let finishing: Promise<void> = Promise.resolve();
  let preRoll: SoundFrame | null = null;
  /** Heard while what the person said before is on its way. */
  let unheard: { readonly pcm: SoundFrame; readonly probability: number }[] = [];
  let reply: SpokenReply | null = null;
  /** Its turn comes later: the coworker is still at something else, or that is still being said. */
  let parked: SpokenReply | null = null;
  /** What was to follow where the voice failed. */
  let unsaid: readonly Sentence[] = [];
  /** The reply whose working cue is being spoken. */
  let cueSpeaker: SpokenReply | null = null;
  /** Of the reply that ended last. */
  let lastCues: CueState | null = null;

  const is = (...states: readonly CallState[]) => states.includes(state.getSnapshot());
  const tell = (message: string, cause: unknown) =>
    report(new Error(message, { cause }), { site: "voice.brainstorm" });
  const progress = () => collaborators.progress?.() ?? [];

  const newReply = (key: string | null, cues: CueState = freshCueState(progress())): SpokenReply => ({
    ...cues,
    key,
    admitted: key === null,
    blocks: new Map(),
    voice: null,
    sentences: [],
    playing: false,
    done: false,
    waitForHelpers: false,
    muted: false,
    cueTimer: null,
  });

  // Working cues

  const mayTakeCues = (own: SpokenReply) =>
    reply === own && own.voice === null && (!own.done || own.waitForHelpers);

  function scheduleCue(own: SpokenReply): void {
    if (!mayTakeCues(own) || own.cueAt === null) return;
    const wanted = own.cueAt;
    const due = Math.max(now(), wanted, cueReadyAt(own, progress));
    if (due === Infinity || (own.cueTimer && own.cueTimer.due <= due)) return;
    own.cueTimer?.cancel();
    const run = () => {
      own.cueTimer = null;
      own.cueAt = null;
      void speakCue(own, wanted);
    };
    own.cueTimer = { due, cancel: collaborators.schedule(run, due - now()) };
  }

  function armCue(own: SpokenReply, delay: number): void {
    if (own.cuesDisabled) return;
    own.cueAt = now() + delay;
    scheduleCue(own);
  }

  /** Gives whether one was being spoken. */
  function stopCue(own: SpokenReply): boolean {
    own.cueTimer?.cancel();
    own.cueTimer = null;
    if (cueSpeaker !== own) return false;
    cueSpeaker = null;
    cancelVoice();
    state.set("thinking");
    return true;
  }

  /** Says what is new, else that the work goes on; undefined where there is nothing to say. */
  function chooseCue(own: SpokenReply, locale: VoiceLocale) {
    const ready = untoldProgress(own, progress()).filter(({ readyAt }) => readyAt <= now());
    const latest = ready.reduce<ProgressItem | undefined>(
      (last, item) => (last && last.at >= item.at ? last : item),
      undefined,
    );
    if (!latest && own.stillCues >= STILL_CUE_LIMIT) return undefined;
    const helper = collaborators.helperWorking?.() ?? false;
    const phrases = collaborators.prepareCues(locale, helper);
    if (!latest) return { speak: phrases.speak, ...pickStillPhrase(phrases, helper, own) };
    return {
      speak: phrases.speak,
      text: progressCueText(locale, latest),
      count() {
        for (const { sessionId, seq } of ready)
          own.seenProgress.set(sessionId, Math.max(seq, own.seenProgress.get(sessionId) ?? -1));
        own.cues += 1;
      },
    };
  }

  async function speakCue(own: SpokenReply, wanted: number): Promise<void> {
    if (!mayTakeCues(own)) return;
    const isFree = () => is("thinking") && !turn && !collaborators.waitsForPerson();
    if (!isFree()) return armCue(own, nextCueDelay(own));
    let result: SpeechResult | undefined;
    try {
      const { profile, app } = await languages;
      if (!mayTakeCues(own) || own.cueAt !== null) return;
      if (isFree()) {
        const cue = chooseCue(own, voiceLocaleOf(profile ?? app));
        if (!cue) {
          own.cueAt = wanted;
          return scheduleCue(own);
        }
        cueSpeaker = own;
        state.set("speaking");
        result = await cue.speak(cue.text);
        if (result.ok) cue.count();
      }
    } catch (error) {
      tell("Brainstorm working cue failed", error);
      result = { ok: false, error: "engine" };
    }
    if (cueSpeaker === own) {
      cueSpeaker = null;
      state.set("thinking");
    }
    if (reply !== own || own.cueAt !== null) return;
    if (!result || result.ok) armCue(own, nextCueDelay(own));
    else if (result.error === "missing-model" || result.error === "cancelled")
      armCue(own, LATER_CUE_DELAY_MS);
    else own.cuesDisabled = true;
  }

  // Replies

  /** What the coworker writes now belongs to this one. */
  const written = () => (parked?.admitted ? parked : reply);

  /** Puts another reply in the place of the current one, of which nothing more is said. */
  function follow(next: SpokenReply | null): void {
    if (reply && !stopCue(reply) && is("speaking")) cancelVoice();
    reply = next;
    lastCues = null;
    unsaid = [];
  }

  /** A reply is awaited, though not before the person's words are dealt with. */
  function awaitReply(next: SpokenReply): void {
    follow(next);
    if (!is("sending")) state.set("thinking");
  }

  const rest = () => state.set(composer.getSnapshot().view === "keyboard" ? "paused" : "listening");

  /** Goes on where the person's words did not change anything. */
  function resume(): void {
    if (reply) {
      state.set("thinking");
      void play(reply);
    } else rest();
  }

  function finished(own: SpokenReply): void {
    const { cues, stillCues, seenProgress, cuesDisabled, cueAt } = own;
    reply = parked;
    parked = null;
    if (reply) {
      state.set("thinking");
      scheduleCue(reply);
      void play(reply);
      return;
    }
    lastCues = { cues, stillCues, seenProgress, cuesDisabled, cueAt };
    rest();
  }

  const mayPlay = () => !turn && !is("sending");

  /** Speaks what waits. Gives whether any of it was heard, and null where something else has come between. */
  async function speakSentences(own: SpokenReply): Promise<boolean | null> {
    let wasHeard = false;
    for (;;) {
      const next = own.sentences[0];
      if (!next) return wasHeard;
      const speak = await next.voice;
      if (reply !== own || !mayPlay()) return null;
      own.sentences.shift();
      state.set("speaking");
      const result = await speak(next.text);
      if (reply !== own) return null;
      if (result.ok) wasHeard = true;
      else if (result.error !== "missing-model") {
        own.muted = true;
        unsaid = own.sentences.splice(0);
      }
    }
  }

  async function play(own: SpokenReply): Promise<void> {
    if (own !== reply || own.playing || !mayPlay()) return;
    own.playing = true;
    let wasHeard: boolean | null = null;
    try {
      wasHeard = await speakSentences(own);
    } catch (error) {
      tell("Brainstorm reply playback failed", error);
      if (reply === own) fail({ stage: "playback", reason: "failed" });
    }
    own.playing = false;
    // What is left goes on once the person's words are dealt with.
    if (reply !== own || !mayPlay()) return;
    if (wasHeard === null) return play(own);
    if (own.done) own.voice = null;
    if (wasHeard) armCue(own, nextCueDelay(own));
    if (own.done && !own.waitForHelpers) return finished(own);
    if (cueSpeaker !== own) state.set("thinking");
    scheduleCue(own);
  }

  // The person's words

  function stopCapture(): void {
    const opened = capture;
    const dropped = turn;
    capture = null;
    turn = null;
    preRoll = null;
    unheard = [];
    opened?.abort();
    dropped?.transcription.cancel();
    meter.set(SPECTRUM_FLOOR);
  }

  function stop(): void {
    call = null;
    parked = null;
    follow(null);
    stopCapture();
    cancelVoice();
    composer.set(VOICE_TEXT_OFF);
    state.set("idle");
  }

  function fail(failure: CallFailureData): void {
    stop();
    state.set("error");
    collaborators.failure(failure);
  }

  async function listen(own: VadCaptureStats, announce: boolean): Promise<void> {
    const opened = new AbortController();
    const isCurrent = () => capture === opened;
    capture = opened;
    isBargeInAllowed = false;
    try {
      await collaborators.capture(
        (pcm, probability) => {
          if (!isCurrent()) return;
          unheard.push({ pcm, probability });
          catchUp(opened);
        },
        opened.signal,
        (spectrum) => {
          if (isCurrent()) meter.set(spectrum);
        },
        (isAllowed) => {
          if (isCurrent()) isBargeInAllowed = isAllowed;
        },
        (failure = { stage: "capture", reason: "failed" }) => {
          if (isCurrent()) fail(failure);
        },
        own,
      );
      if (isCurrent() && announce) collaborators.ready();
    } catch (error) {
      if (!isCurrent()) return;
      const isBlocked = (error as { readonly name?: unknown } | null)?.name === "NotAllowedError";
      if (!isBlocked) tell("Brainstorm microphone could not open", error);
      fail({ stage: "mic_open", reason: isBlocked ? "blocked" : "failed" });
    }
  }

  /** The person talks while the coworker does. */
  function interrupt(): void {
    // Who interrupts a working cue still waits for the reply.
    if (!(reply && stopCue(reply))) {
      const next = parked?.admitted ? parked : null;
      if (next) parked = null;
      follow(next);
    }
    state.set("listening");
  }

  function beginTurn(own: AbortController, interrupting: boolean): void {
    collaborators.speechStarted?.(interrupting, preRoll !== null);
    const transcription = collaborators.transcribe(() => {
      if (capture === own) fail({ stage: "transcribe", reason: "failed" });
    });
    const first = preRoll;
    preRoll = null;
    turn = { transcription, samples: first?.length ?? 0, silence: 0 };
    if (first) transcription.feed(first);
  }

  /** Who talks on while their last words are sent loses none of the next. */
  function catchUp(own: AbortController): void {
    while (!is("sending")) {
      const frame = unheard.shift();
      if (!frame) return;
      hear(own, frame.pcm, frame.probability);
    }
  }

  function hear(own: AbortController, pcm: SoundFrame, probability: number): void {
    const speaking = is("speaking");
    if (speaking ? !isBargeInAllowed : !is("listening", "thinking")) return;
    const isSpeech = voiceLevelAbove(probability, speaking);
    if (!isSpeech && (speaking || !turn)) {
      preRoll = speaking && !collaborators.bargeInPreRoll ? null : pcm;
      return;
    }
    if (speaking) interrupt();
    if (!turn) beginTurn(own, speaking);
    const heard = turn;
    heard?.transcription.feed(pcm);
    // Feeding may have ended the call.
    if (!heard || capture !== own) return;
    heard.silence = isSpeech ? 0 : heard.silence + pcm.length;
    heard.samples += pcm.length;
    if (heard.silence >= TURN_SILENCE_SAMPLES || heard.samples >= DICTATION_RECORDING_SAMPLE_LIMIT)
      finishing = endTurn(heard, own);
  }

  async function endTurn(ended: Turn, own: AbortController): Promise<void> {
    const { dictate, send } = collaborators;
    collaborators.endOfSpeech?.(ended.silence / SAMPLES_PER_MS);
    state.set("sending");
    try {
      const text = (await ended.transcription.finish()).trim();
      if (capture !== own || !call) return;
      turn = null;
      collaborators.transcribed?.(text !== "");
      if (text !== "" && !dictate) {
        await submit(async (key) => (await send?.(text, key)) ?? false, call, false);
        return;
      }
      if (text !== "") dictate?.(text);
      if (capture === own) resume();
    } catch (error) {
      if (capture !== own) return;
      tell("Brainstorm transcription could not finish", error);
      fail({ stage: "transcribe", reason: "failed" });
    }
  }

  /** Sends what asks for a reply. Where a quiet one fails the call goes on. */
  async function submit(
    send: (key: string) => Promise<boolean>,
    own: VadCaptureStats,
    quiet: boolean,
  ): Promise<boolean> {
    const key = crypto.randomUUID();
    const awaited = newReply(key);
    // Who says "yes" to a request and approves it still hears what comes of that: their words are dealt with after it.
    const isLater = reply?.admitted === true && !reply.done && collaborators.waitsForPerson();
    if (!isLater) follow(awaited);
    parked = isLater ? awaited : null;
    state.set("sending");
    let refusal: CallFailureData["reason"] | null;
    try {
      refusal = (await send(key)) ? null : "refused";
    } catch (error) {
      if (call === own) tell("Brainstorm turn could not be sent", error);
      refusal = "rejected";
    }
    if (call !== own) return false;
    if (refusal === null) {
      if (mayTakeCues(awaited)) armCue(awaited, FIRST_CUE_DELAY_MS);
      resume();
      return true;
    }
    if (quiet && isLater) {
      parked = null;
      resume();
    } else if (quiet) {
      follow(null);
      rest();
    } else fail({ stage: "send", reason: refusal });
    return false;
  }

  async function closeKeyboard(): Promise<void> {
    if (!call || composer.getSnapshot().view !== "keyboard") return;
    composer.set({ ...composer.getSnapshot(), view: "voice" });
    if (is("paused")) state.set("listening");
    await listen(call, false);
  }

  return {
    state,
    meter,
    composer,
    stop,
    closeKeyboard,
    async start(thinking = false, open = false) {
      if (call) return;
      const own: VadCaptureStats = { reportedBacklog: false, framesScored: 0 };
      call = own;
      follow(thinking ? newReply(null) : null);
      composer.set({ view: "voice", text: "" });
      state.set(thinking ? "thinking" : "listening");
      if (reply) armCue(reply, FIRST_CUE_DELAY_MS);
      else if (open) {
        const greet = async (key: string) => {
          const { profile, app } = await languages;
          if (call !== own) return false;
          return (await collaborators.open?.(voiceLocaleOf(profile ?? app), key)) ?? false;
        };
        void submit(greet, own, true);
      }
      await listen(own, !thinking);
    },
    async flushDictation() {
      for (;;) {
        await finishing;
        if (!capture) return;
        catchUp(capture);
        if (!turn) return;
        if (!is("sending")) finishing = endTurn(turn, capture);
      }
    },
    openKeyboard() {
      if (composer.getSnapshot().view !== "voice") return;
      const wasHearing = turn !== null;
      composer.set({ ...composer.getSnapshot(), view: "keyboard" });
      stopCapture();
      if (wasHearing || is("listening")) resume();
    },
    setKeyboardText(text) {
      if (composer.getSnapshot().view === "keyboard") composer.set({ view: "keyboard", text });
    },
    async sendKeyboard() {
      const own = call;
      const { view, text } = composer.getSnapshot();
      const typed = text.trim();
      if (!own || view !== "keyboard" || typed === "" || is("sending")) return false;
      const sending = submit(async (key) => (await collaborators.send?.(typed, key)) ?? false, own, true);
      void closeKeyboard();
      const isSent = await sending;
      if (isSent && call === own && composer.getSnapshot().text === text)
        composer.set({ ...composer.getSnapshot(), text: "" });
      return isSent;
    },
    admitReply(key) {
      if (parked && parked.key === key) {
        const awaited = parked;
        awaited.admitted = true;
        // What was written before it is heard to its end.
        if (reply?.done && (reply.playing || reply.sentences.length > 0)) return;
        parked = null;
        awaitReply(awaited);
        scheduleCue(awaited);
      } else if (reply && !reply.admitted) {
        if (reply.key === key) reply.admitted = true;
      } else if (call && !turn) {
        const awaited = newReply(null);
        awaitReply(awaited);
        armCue(awaited, FIRST_CUE_DELAY_MS);
      }
    },
    admitPushedReply() {
      if (turn || is("sending")) return false;
      if (!call) return true;
      if (reply?.done) {
        const wasWaiting = reply.waitForHelpers;
        Object.assign(reply, { done: false, waitForHelpers: false, muted: false, voice: null });
        reply.blocks.clear();
        if (wasWaiting) return true;
        Object.assign(reply, freshCueState(progress()));
        armCue(reply, FIRST_CUE_DELAY_MS);
        return true;
      }
      if (reply && !reply.admitted) parked = reply;
      const pushed = newReply(null);
      awaitReply(pushed);
      armCue(pushed, FIRST_CUE_DELAY_MS);
      return true;
    },
    block(messageId, text, final) {
      const own = written();
      if (!own?.admitted || own.done) return;
      collaborators.replyText?.();
      const { prose, sentences, given } = speakableSentences(text, final, own.blocks.get(messageId));
      own.blocks.set(messageId, given);
      if (sentences.length === 0) return;
      if (!own.voice) {
        if (stopCue(own)) own.cueAt = now() + LATER_CUE_DELAY_MS;
        own.voice = languages.then(({ profile, app }) =>
          collaborators.prepareVoice(replyLocale(prose, profile, app)),
        );
        // Whoever speaks with it hears of its failure.
        own.voice.catch(() => {});
      }
      const { voice } = own;
      const added = sentences.map((sentence) => ({ text: sentence, voice }));
      if (own.muted) unsaid = [...unsaid, ...added];
      else own.sentences.push(...added);
      void play(own);
    },
    finishReply,
    silenceReply() {
      const own = written();
      if (!own?.admitted) return;
      if (own === parked) {
        parked = null;
        follow(own);
      }
      own.sentences.length = 0;
      if (!stopCue(own) && is("speaking")) cancelVoice();
      finishReply();
    },
    repeat(speak) {
      if (!call) return;
      const left = unsaid;
      const own = reply ?? { ...newReply(null), done: true };
      if (!reply) awaitReply(own);
      if (stopCue(own)) own.cueAt = now() + LATER_CUE_DELAY_MS;
      unsaid = [];
      own.muted = false;
      own.sentences.push({ text: "", voice: Promise.resolve(speak) }, ...left);
      void play(own);
    },
    progressChanged() {
      if (reply) scheduleCue(reply);
    },
    reopenHelperWait() {
      if (is("sending") || turn) return;
      if (reply?.done) reply.waitForHelpers = true;
      if (reply || !lastCues || !call) return;
      const waiting = newReply(null, lastCues);
      Object.assign(waiting, { done: true, waitForHelpers: true });
      awaitReply(waiting);
      if (waiting.cueAt === null) armCue(waiting, nextCueDelay(waiting));
      else scheduleCue(waiting);
    },
    settleHelperWait(check = () => true) {
      if (reply?.waitForHelpers && check()) finishReply();
    },
  };

  function finishReply(waitForHelpers = false): void {
    const own = written();
    if (!own?.admitted) return;
    own.done = true;
    own.waitForHelpers = waitForHelpers;
    if (!waitForHelpers) stopCue(own);
    void play(own);
  }
}
