import { type DictationSpeechReply, VAD_FRAME_SAMPLES } from "../dictation/contract";
import { VAD_CAPTURE_BOUNDS, type VadCapture } from "../report/contract";
import { type HandledReporter, reportHandledError } from "../report/handled";
import type { VadCaptureStats } from "./conversation";
import { CALL_SITE, type SpeechRoute } from "./speech-route";

/** Whether a frame holds speech. Who interrupts the coworker has to speak up. */
export const voiceLevelAbove = (probability: number, speaking: boolean): boolean =>
  probability >= (speaking ? 0.8 : 0.5);

interface WaitingFrame {
  readonly pcm: readonly number[];
  readonly since: number;
}

export interface SpeechDetection {
  /** Takes a frame of 512 samples, and returns before anything comes of it. */
  (pcm: readonly number[]): void;
  /** Settles once every frame that was taken has been scored. */
  drain(): Promise<void>;
}

function refusalOf({ error }: Extract<DictationSpeechReply, { readonly ok: false }>): Error {
  if (error !== "blocked") return new Error("Brainstorm VAD unavailable", { cause: error });
  return Object.assign(new Error("Microphone blocked"), { name: "NotAllowedError" });
}

/** Tells of each frame how likely it holds speech, until the signal aborts. */
export async function detectSpeech(
  { dictationSpeech, onDictationSpeechCancel }: SpeechRoute,
  signal: AbortSignal,
  onScored: (pcm: readonly number[], probability: number) => void,
  onFailure: () => void,
  report: HandledReporter = reportHandledError,
  stats: VadCaptureStats = { reportedBacklog: false, framesScored: 0 },
): Promise<SpeechDetection> {
  const sessionId = crypto.randomUUID();
  const waiting: WaitingFrame[] = [];
  let isAlive = true;
  let sequence = 0;
  let scoring: Promise<void> | null = null;

  const capture = (cause: VadCapture["cause"]): VadCapture => ({
    cause,
    queue_length: waiting.length,
    oldest_queued_ms: Math.min(
      VAD_CAPTURE_BOUNDS.oldest_queued_ms,
      Math.max(0, Math.trunc(Date.now() - (waiting[0]?.since ?? Date.now()))),
    ),
    frames_scored: stats.framesScored,
  });

  function close(): void {
    isAlive = false;
    waiting.length = 0;
    stopListening();
    signal.removeEventListener("abort", end);
  }

  function end(): void {
    if (!isAlive) return;
    close();
    dictationSpeech({ action: "vad-end", sessionId }).catch((cause) =>
      report(new Error("Brainstorm VAD could not stop", { cause }), CALL_SITE),
    );
  }

  const stopListening = onDictationSpeechCancel((ended) => {
    if (ended !== sessionId || !isAlive) return;
    const vadCapture = capture("native_cancel");
    close();
    report(new Error("Brainstorm VAD was cancelled"), { ...CALL_SITE, vadCapture });
    onFailure();
  });
  signal.addEventListener("abort", end, { once: true });

  try {
    signal.throwIfAborted();
    const reply = await dictationSpeech({ action: "vad-begin", sessionId });
    signal.throwIfAborted();
    if (!reply.ok) throw refusalOf(reply);
  } catch (error) {
    end();
    throw error;
  }

  async function score(): Promise<void> {
    // Whoever delivers sound does not wait for a request.
    await Promise.resolve();
    for (let frame = waiting[0]; frame; frame = waiting[0]) {
      waiting.shift();
      const { pcm } = frame;
      try {
        const reply = await dictationSpeech({ action: "vad-frame", sessionId, sequence, pcm });
        sequence += 1;
        if (!isAlive) break;
        if (!reply.ok || reply.probability === undefined)
          throw new Error("Brainstorm VAD could not score a frame", { cause: reply });
        stats.framesScored = Math.min(stats.framesScored + 1, VAD_CAPTURE_BOUNDS.frames_scored);
        onScored(pcm, reply.probability);
      } catch (cause) {
        if (!isAlive) break;
        const vadCapture = capture("scoring_failed");
        end();
        report(new Error("Brainstorm VAD failed", { cause }), { ...CALL_SITE, vadCapture });
        onFailure();
      }
    }
    scoring = null;
  }

  function feed(pcm: readonly number[]): void {
    if (!isAlive) return;
    if (waiting.length >= VAD_CAPTURE_BOUNDS.queue_length) {
      if (!stats.reportedBacklog) {
        stats.reportedBacklog = true;
        report(new Error("Brainstorm VAD queue fell behind"), {
          ...CALL_SITE,
          vadCapture: capture("queue_backlog"),
        });
      }
      waiting.shift();
    }
    waiting.push({ pcm, since: Date.now() });
    scoring ??= score();
  }
  return Object.assign(feed, { drain: async () => void (await scoring) });
}

/** The same, once its model is loaded: whoever talked before that would not be heard. */
export async function detectSpeechWhenLoaded(
  ...given: Parameters<typeof detectSpeech>
): Promise<SpeechDetection> {
  const detection = await detectSpeech(...given);
  // The first frame waits for the model.
  detection(Array<number>(VAD_FRAME_SAMPLES).fill(0));
  await detection.drain();
  return detection;
}
