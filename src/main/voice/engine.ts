import type { ChildProcessWithoutNullStreams } from "node:child_process";
import { randomUUID } from "node:crypto";
import {
  VOICES_BY_LOCALE,
  type VoiceAudioFrame,
  type VoiceId,
  type VoiceLocale,
  type VoiceReply,
  type VoiceSpeak,
} from "@mivo/shared/voice/contract";
import { reportMainError } from "../process/errors";
import { killChild } from "../process/runner";
import { parseVoiceFrames } from "./frames";
import { VOICE_PROTOCOL, type VoiceFrameHeader, VoiceFrameHeaderSchema } from "./protocol";

/** How long a process that failed stays away, the first time, the second and so on. */
export const VOICE_RELAUNCH_DELAYS: readonly number[] = [250, 500, 1000, 2000];
const LOAD_LIMIT_MS = 30_000;
const CANCEL_LIMIT_MS = 100;
const STOP_GRACE_MS = 1000;

/** Where the verified files of an installed voice lie. */
export interface VoiceFiles {
  readonly executable: string;
  readonly lexicon: string;
  readonly model: string;
  readonly style: string;
}

interface VoiceEngineOptions {
  readonly paths: (voice: VoiceId) => Promise<VoiceFiles | null>;
  readonly launch: (files: VoiceFiles) => ChildProcessWithoutNullStreams;
}

type Refusal = Extract<VoiceReply, { ok: false }>["error"];

interface Utterance {
  readonly request: VoiceSpeak;
  readonly deliver: (frame: VoiceAudioFrame) => void;
  readonly answer: (reply: VoiceReply) => void;
  /** The voice is being loaded for it. */
  loadId?: string | undefined;
  /** The engine was told to speak. */
  isSent: boolean;
  isCancelled: boolean;
  nextSeq: number;
  /** What the engine must answer in time. */
  timer?: NodeJS.Timeout | undefined;
}

interface AnnouncedAudio {
  readonly id: string;
  readonly seq: number;
}

const refuse = (error: Refusal): VoiceReply => ({ ok: false, error });

function readLine(line: string): { readonly control: VoiceFrameHeader } | { readonly audio: AnnouncedAudio } {
  const header = VoiceFrameHeaderSchema.parse(JSON.parse(line));
  if (header.type !== "audio") return { control: header };
  const { id, seq, sample_rate } = header;
  if (!id || seq === undefined || sample_rate === undefined) throw new Error("Invalid voice frame header");
  return { audio: { id, seq } };
}

export type VoiceEngine = ReturnType<typeof createVoiceEngine>;

/** Speaks one text at a time through a process that stays while it works. */
export function createVoiceEngine({ paths, launch }: VoiceEngineOptions) {
  let child: ChildProcessWithoutNullStreams | null = null;
  /** The voices that the process has ready. */
  const loaded = new Map<VoiceLocale, VoiceId>();
  /** The voice that is being loaded before anybody speaks, and the name of that load. */
  let prepared: { readonly id: string; readonly locale: VoiceLocale; readonly voice: VoiceId } | null = null;
  let stopping: Promise<unknown> = Promise.resolve();
  let current: Utterance | null = null;
  let isWarm = false;
  let isQuitting = false;
  /** Raised by every reset, so that what it overtook does nothing more. */
  let generation = 0;
  let lastVoice: VoiceId | null = null;
  let attempts = 0;
  let relaunchTimer: NodeJS.Timeout | undefined;
  /** The generation whose relaunch runs. */
  let relaunching: number | null = null;

  const write = (message: object) =>
    child?.stdin.write(`${JSON.stringify({ version: VOICE_PROTOCOL.speech, ...message })}\n`);

  function settle(utterance: Utterance | null, reply: VoiceReply): void {
    if (!utterance || utterance !== current) return;
    clearTimeout(utterance.timer);
    current = null;
    utterance.answer(reply);
  }

  function dropProcess(): void {
    const dropped = child;
    child = null;
    loaded.clear();
    prepared = null;
    if (dropped) stopping = Promise.all([stopping, killChild(dropped, STOP_GRACE_MS)]);
  }

  function fail(failed: ChildProcessWithoutNullStreams | null): void {
    if (!failed || failed !== child) return;
    dropProcess();
    settle(current, refuse(current?.isCancelled ? "cancelled" : "engine"));
    scheduleRelaunch();
  }

  function failOnStream(from: ChildProcessWithoutNullStreams | null, cause: unknown): void {
    reportMainError(new Error("Voice engine stream failed", { cause }), { site: "main.voice.stream" });
    fail(from);
  }

  function tellToSpeak(utterance: Utterance): void {
    const { id, locale, text, speed } = utterance.request;
    utterance.isSent = true;
    write({ type: "speak", id, locale, text, speed });
  }

  function takeControl({ type, id, locale }: VoiceFrameHeader): void {
    if (prepared && id === prepared.id) {
      if (type === "ready") loaded.set(prepared.locale, prepared.voice);
      prepared = null;
    }
    if (!current || id === undefined) return;
    const { request, loadId, isCancelled } = current;
    if (id === loadId) {
      if (type === "error") fail(child);
      if (type !== "ready" || locale !== request.locale) return;
      loaded.set(request.locale, request.voice);
      clearTimeout(current.timer);
      current.loadId = undefined;
      tellToSpeak(current);
    } else if (id !== request.id) return;
    else if (isCancelled) {
      if (type === "cancelled") settle(current, refuse("cancelled"));
    } else if (type === "done") {
      attempts = 0;
      settle(current, { ok: true });
    } else if (type === "error") fail(child);
  }

  function takeAudio({ id, seq }: AnnouncedAudio, pcm: Uint8Array): void {
    if (!current || current.isCancelled || id !== current.request.id) return;
    if (!current.isSent || seq !== current.nextSeq) throw new Error("Invalid voice frame order");
    current.nextSeq += 1;
    current.deliver({ type: "audio", id, seq, pcm });
  }

  function start(files: VoiceFiles): void {
    const started = launch(files);
    child = started;
    const read = parseVoiceFrames(readLine, takeControl, takeAudio);
    started.stdout.on("data", (chunk: Buffer) => {
      if (started !== child) return;
      try {
        read(chunk);
      } catch (error) {
        failOnStream(started, error);
      }
    });
    const end = () => fail(started);
    started.on("exit", end);
    for (const part of [started, started.stdin, started.stdout, started.stderr]) part.on("error", end);
  }

  function scheduleRelaunch(): void {
    const delay = VOICE_RELAUNCH_DELAYS[attempts];
    if (!isWarm || isQuitting || !lastVoice || relaunchTimer || delay === undefined) return;
    attempts += 1;
    relaunchTimer = setTimeout(relaunch, delay, lastVoice);
  }

  async function relaunch(voice: VoiceId): Promise<void> {
    const started = generation;
    relaunchTimer = undefined;
    relaunching = started;
    let hasFailed = false;
    try {
      await stopping;
      const files = await paths(voice);
      if (files && isWarm && !isQuitting && generation === started && !child) start(files);
    } catch (cause) {
      hasFailed = generation === started;
      reportMainError(new Error("Voice engine restart failed", { cause }), { site: "main.voice.restart" });
    }
    if (relaunching === started) relaunching = null;
    if (hasFailed) scheduleRelaunch();
  }

  /** Gives the name under which the process tells that the voice is ready. */
  function load(locale: VoiceLocale, files: VoiceFiles): string {
    const id = randomUUID();
    write({ type: "load", id, locale, model_path: files.model, voice_path: files.style });
    return id;
  }

  async function begin(utterance: Utterance): Promise<void> {
    const { locale, voice } = utterance.request;
    try {
      await stopping;
      const files = await paths(voice);
      if (current !== utterance) return;
      if (!files) return settle(utterance, refuse("unavailable"));
      lastVoice = voice;
      if (!child) start(files);
      if (loaded.get(locale) === voice) return tellToSpeak(utterance);
      utterance.timer = setTimeout(fail, LOAD_LIMIT_MS, child);
      utterance.loadId = prepared?.voice === voice ? prepared.id : load(locale, files);
    } catch (cause) {
      reportMainError(new Error("Voice engine setup failed", { cause }), { site: "main.voice.setup" });
      if (current !== utterance) return;
      if (child) return fail(child);
      settle(utterance, refuse("engine"));
      scheduleRelaunch();
    }
  }

  async function reset(): Promise<void> {
    generation += 1;
    isWarm = false;
    clearTimeout(relaunchTimer);
    relaunchTimer = undefined;
    lastVoice = null;
    attempts = 0;
    settle(current, refuse("cancelled"));
    dropProcess();
    await stopping;
  }

  return {
    /** Hands on each frame as it comes, and answers once all have come. */
    speak(request: VoiceSpeak, deliver: (frame: VoiceAudioFrame) => void): Promise<VoiceReply> {
      const voices: readonly VoiceId[] = VOICES_BY_LOCALE[request.locale];
      if (isQuitting || !voices.includes(request.voice)) return Promise.resolve(refuse("unavailable"));
      if (current || relaunchTimer || relaunching === generation) return Promise.resolve(refuse("busy"));
      return new Promise((answer) => {
        current = { request, deliver, answer, isSent: false, isCancelled: false, nextSeq: 0 };
        void begin(current);
      });
    },
    cancel(id: string): void {
      if (!current || current.isCancelled || current.request.id !== id) return;
      current.isCancelled = true;
      if (!child || !current.isSent) {
        // Nobody will hear which voice the process has in the end.
        if (current.loadId) {
          loaded.delete(current.request.locale);
          prepared = null;
        }
        settle(current, refuse("cancelled"));
        return;
      }
      current.timer = setTimeout(fail, CANCEL_LIMIT_MS, child);
      try {
        write({ type: "cancel", id });
      } catch (error) {
        failOnStream(child, error);
      }
    },
    /** Has a voice ready before there is anything to say, so that the first answer does not wait for it. */
    async prepare(locale: VoiceLocale, voice: VoiceId): Promise<void> {
      const started = generation;
      try {
        await stopping;
        const files = await paths(voice);
        if (!files || child || current || isQuitting || generation !== started) return;
        start(files);
        prepared = { id: load(locale, files), locale, voice };
      } catch (cause) {
        reportMainError(new Error("Voice engine preparation failed", { cause }), {
          site: "main.voice.setup",
        });
      }
    },
    /** While it is on, a process that failed comes back by itself. */
    warm(on: boolean): void {
      if (on) isWarm = true;
      else void reset();
    },
    reset,
    quit(): Promise<void> {
      isQuitting = true;
      return reset();
    },
  };
}
