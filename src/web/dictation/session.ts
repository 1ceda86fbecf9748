/*
 * Takes a recording from the first request to the finished text. start asks the main process for
 * admission and opens the microphone, take and feed send the sound on frame by frame, and finish
 * drains what is left and asks for the text. All of them share current, the one recording that
 * counts: after each wait the code compares its own recording with it and gives up if it has been
 * replaced or ended. Phase and levels are kept in two stores that the view can read but not write.
 */
import {
  DICTATION_RECORDING_LIMIT_MS,
  DICTATION_RECORDING_SAMPLE_LIMIT,
  type DictationSpeechReply,
  type DictationSpeechRequest,
} from "@mivo/shared/dictation/contract";
import type { DictationFailure } from "@mivo/shared/dictation/failure";
import { type DictationBreadcrumb, recordDictationActivity } from "@mivo/shared/report/activity";
import { reportHandledError } from "@mivo/shared/report/handled";
import {
  createExternalStore,
  type ExternalStore,
  type ReadableStore,
} from "@mivo/shared/stores/external-store";
import type { captureMicrophone, MicrophoneCapture, SoundFrame } from "../voice/microphone";
import { SPECTRUM_FLOOR, type Spectrum } from "../voice/spectrum";

export type DictationPhase =
  | "idle"
  /** Asking the main process and opening the microphone. */
  | "preparing"
  | "listening"
  /** Nothing is recorded any more; the text is on its way. */
  | "writing"
  /** The text is there, until the person edits it. */
  | "draft";

export type DictationFailureKind = "silent" | "blocked" | "error";

/**
 * The reply narrowed to its refused form, so that the error and the failure can be read without
 * checking again.
 */
type Refusal = Extract<DictationSpeechReply, { ok: false }>;
interface SessionOptions {
  readonly request: (request: DictationSpeechRequest) => Promise<DictationSpeechReply>;
  readonly capture: typeof captureMicrophone;
  /** Listening begins. */
  readonly ready: () => void;
  /** Calls back once, unless the returned function is called first. */
  readonly schedule: (run: () => void, ms: number) => () => void;
  /** Hears which recordings the main process ended by itself. */
  readonly observeCancel: (listener: (sessionId: string) => void) => () => void;
  readonly insert: (text: string) => void;
  readonly failure: (kind: DictationFailureKind) => void;
}

interface Recording {
  readonly id: string;
  readonly abort: AbortController;
  /**
   * Filled as soon as a microphone opens, before capture has returned, so that a recording ended
   * in between can still stop it.
   */
  readonly captures: Set<MicrophoneCapture>;
  /**
   * Kept as a promise, as both listen and writeDown wait for it, and finish may be called before
   * the answer is there.
   */
  admission: Promise<DictationSpeechReply>;
  /** The sound that goes to the main process, a frame after the other. */
  feeds: Promise<void>;
  /**
   * The number of the next frame, from 0 up.
   */
  sequence: number;
  /**
   * Samples taken from the microphone for which the main process has not answered yet.
   */
  waitingSamples: number;
  /**
   * True while the microphones are being stopped at the end, when their last frames are still let
   * in during writing.
   */
  isDraining: boolean;
  stopTimer: () => void;
  stopWatch: () => void;
}

/** The main process said no. */
class Refused extends Error {
  /**
   * Carries the reply along, so that a catch can tell a refusal from a request that failed.
   */
  readonly refusal: Refusal;

  constructor(refusal: Refusal) {
    super("Dictation was refused");
    this.refusal = refusal;
  }
}

/** What the person can see to, by the name of the browser's error. The second has no microphone to open. */
const MICROPHONE_FAILURES: Readonly<Record<string, DictationFailureKind>> = {
  NotAllowedError: "blocked",
  NotFoundError: "silent",
};

interface ReportDetails {
  readonly activity?: DictationBreadcrumb;
  readonly dictationFailure?: DictationFailure | undefined;
}

/**
 * Wraps the cause in an error with a fixed message and adds the details only where there are some.
 */
function report(cause: unknown, { activity, dictationFailure }: ReportDetails = {}): void {
  reportHandledError(new Error("Dictation capture or inference failed", { cause }), {
    site: "dictation.capture",
    ...(activity && { activity }),
    ...(dictationFailure && { dictationFailure }),
  });
}

/** Records what the person says, one recording at a time, and hands on the text that becomes of it. */
export function createDictationSession(options: SessionOptions) {
  const { request, capture, ready, schedule, observeCancel, insert, failure } = options;
  const phase = createExternalStore<DictationPhase>("idle");
  const spectrum = createExternalStore<Spectrum>(SPECTRUM_FLOOR);
  // The recording that counts, or null. It also serves as a mark: work that comes back late and
  // finds another value here must not change anything.
  let current: Recording | null = null;
  // The latest finish, so that a second call waits for the same text and does not ask for it
  // again.
  let finishing = Promise.resolve();

  const isWriting = () => phase.getSnapshot() === "writing";

  function release(recording: Recording): void {
    recording.stopTimer();
    recording.stopWatch();
    recording.abort.abort();
    for (const opened of recording.captures) opened.stop().catch(report);
  }

  // Clears current before the phase changes and the microphone stops, so that whatever these set
  // off already finds the recording gone. Sends nothing to the main process; drop does that.
  function end(next: DictationPhase): void {
    const recording = current;
    current = null;
    phase.set(next);
    if (recording) release(recording);
  }

  /** Ends the recording here and in the main process. */
  function drop(): void {
    const recording = current;
    if (!recording) return;
    end("idle");
    request({ action: "cancel", sessionId: recording.id }).catch(report);
  }

  // Drops first, so the session is idle again when the failure is told and a new start is
  // possible.
  function fail(kind: DictationFailureKind): void {
    drop();
    failure(kind);
  }

  // Sends one frame. Runs only from the chain in take, so the one before it has been answered and
  // the numbers go out in order. A failed request is dealt with here, which lets the chain go on;
  // the frames still in it then stop at the check below.
  async function feed(recording: Recording, pcm: SoundFrame): Promise<void> {
    if (current !== recording) return;
    const { id: sessionId, sequence } = recording;
    recording.sequence += 1;
    try {
      const reply = await request({ action: "feed", sessionId, sequence, pcm });
      recording.waitingSamples -= pcm.length;
      if (!reply.ok) throw new Refused(reply);
    } catch (error) {
      if (current !== recording) return;
      const refusal = error instanceof Refused ? error.refusal : undefined;
      const activity = recordDictationActivity({ action: "feed", reason: refusal?.error ?? "rejected" });
      report(error, { activity, dictationFailure: refusal?.failure });
      fail("error");
    }
  }

  function take(recording: Recording, frame: SoundFrame): void {
    // During writing only the frames from draining are welcome; any later ones would come after
    // the text was asked for.
    if (current !== recording || (isWriting() && !recording.isDraining)) return;
    recording.waitingSamples += frame.length;
    // Bounds the memory when the main process answers slowly or not at all. The count goes down as
    // frames are answered, so a long recording that keeps pace does not reach the limit through
    // its length alone.
    if (recording.waitingSamples > DICTATION_RECORDING_SAMPLE_LIMIT) {
      reportHandledError(new Error("Dictation audio queue exceeded its bound"), {
        site: "dictation.capture",
      });
      fail("error");
      return;
    }
    // Adds to the end of the chain, so frames go out one at a time even when many arrive at once.
    recording.feeds = recording.feeds.then(() => feed(recording, frame));
  }

  async function listen(recording: Recording): Promise<void> {
    const admission = await recording.admission;
    // If finish was called meanwhile, writeDown waits for the same admission and tells a refusal
    // itself; going on here would tell it twice.
    if (current !== recording || isWriting()) return;
    if (!admission.ok) {
      fail(admission.error === "blocked" ? "blocked" : "error");
      return;
    }
    const opened = await capture(
      (frame) => take(recording, frame),
      // What was said until then is not lost.
      () => {
        if (current === recording) void finish();
      },
      recording.abort.signal,
      (open) => recording.captures.add(open),
      (levels) => {
        if (current === recording) spectrum.set(levels);
      },
    );
    // The recording was ended or finished while the microphone opened, so this one is stopped and
    // "listening" is never shown.
    if (current !== recording || isWriting()) {
      await opened.stop();
      return;
    }
    // Starts only now, so the time it took to open the microphone is not counted.
    recording.stopTimer = schedule(() => void finish(), DICTATION_RECORDING_LIMIT_MS);
    phase.set("listening");
    ready();
  }

  function open(id: string, admission: Recording["admission"]): Recording {
    const recording: Recording = {
      id,
      abort: new AbortController(),
      captures: new Set(),
      feeds: Promise.resolve(),
      sequence: 0,
      waitingSamples: 0,
      isDraining: false,
      admission,
      stopTimer: () => {},
      stopWatch: observeCancel((ended) => {
        if (ended === id && current === recording) end("idle");
      }),
    };
    current = recording;
    phase.set("preparing");
    return recording;
  }

  async function start(): Promise<void> {
    if (current) return;
    const id = crypto.randomUUID();
    spectrum.set(SPECTRUM_FLOOR);
    recordDictationActivity({ action: "begin", reason: "requested" });
    // The request is sent before the microphone opens, and the recording exists before the answer,
    // so that cancel works from the first moment.
    const recording = open(id, request({ action: "begin", sessionId: id }));
    try {
      await listen(recording);
    } catch (error) {
      // Ending a recording aborts its capture, which may surface as an error here; that is not a
      // failure to tell.
      if (current !== recording || isWriting()) return;
      const kind = error instanceof Error ? MICROPHONE_FAILURES[error.name] : undefined;
      if (kind) return fail(kind);
      report(error);
      fail("error");
    }
  }

  /** Ends when the text is there that is to come. */
  function finish(): Promise<void> {
    // With nothing to finish, or while writing, the promise from before is handed back.
    if (current && !isWriting()) finishing = writeDown(current);
    return finishing;
  }

  async function writeDown(recording: Recording): Promise<void> {
    recording.stopTimer();
    phase.set("writing");
    // Names the step under way, so that a failure is recorded with the place where it happened.
    let stage: "capture-drain" | "admission" | "feed" | "finish" = "capture-drain";
    try {
      recording.isDraining = true;
      // The last frames must be queued before the chain is awaited below, or the end of the speech
      // would be missing from the text.
      await Promise.all([...recording.captures].map((opened) => opened.stop(true)));
      recording.isDraining = false;
      // Comes after the draining, and also ends a capture that is still opening when finish is
      // called early.
      recording.abort.abort();
      stage = "admission";
      const admission = await recording.admission;
      if (!admission.ok) throw new Refused(admission);
      stage = "feed";
      await recording.feeds;
      if (current !== recording) return;
      stage = "finish";
      const reply = await request({ action: "finish", sessionId: recording.id });
      if (current !== recording) return;
      if (!reply.ok) throw new Refused(reply);
      recordDictationActivity({ action: "finish", reason: "completed" });
      const text = reply.text.trim();
      // Text that is blank after trimming leaves no draft; it is told as "silent" and nothing is
      // inserted.
      end(text ? "draft" : "idle");
      if (text) insert(text);
      else failure("silent");
    } catch (error) {
      if (current !== recording) return;
      const refusal = error instanceof Refused ? error.refusal : undefined;
      const activity = recordDictationActivity({ action: stage, reason: refusal?.error ?? "rejected" });
      report(error, { activity, dictationFailure: refusal?.failure });
      fail(refusal?.error === "blocked" ? "blocked" : "error");
    }
  }

  const readable = <T>({ getSnapshot, subscribe }: ExternalStore<T>): ReadableStore<T> => ({
    getSnapshot,
    subscribe,
  });
  return {
    ...readable(phase),
    spectrum: readable(spectrum),
    start,
    finish,
    /** Goes on with a recording whose page has ended: the main process has what was said until then. */
    resume(id: string): Promise<void> {
      // The recording is taken as admitted and has no microphone, so finish finds nothing to drain
      // or feed and goes straight on to ask for the text.
      open(id, Promise.resolve({ ok: true, text: "" }));
      return finish();
    },
    cancel: drop,
    /** The person goes on by hand. */
    clear() {
      // Does nothing while a recording runs, so typing cannot hide its phase; in practice it turns
      // "draft" into "idle".
      if (!current && phase.getSnapshot() !== "idle") phase.set("idle");
    },
  };
}
