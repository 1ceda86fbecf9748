/*
 * Sends recorded samples to a speech route under one session and gets text back. Creation asks to
 * begin at once; feed queues chunks, and a single sender passes them on in order, each after the
 * reply to the one before. Finish waits for that sender before it asks for the text. A failed
 * request or a cancel event for the session drops the queue and calls onFailure; a plain cancel
 * only drops the queue.
 */
import { DICTATION_RECORDING_SAMPLE_LIMIT, type DictationSpeechRequest } from "../dictation/contract";
import { recordDictationActivity } from "../report/activity";
import { type HandledReporter, reportHandledError } from "../report/handled";
import type { Transcription } from "./conversation";
import { CALL_SITE, type SpeechRoute } from "./speech-route";

/** So much sound waiting, 5 seconds of it, is worth a note. */
export const TRANSCRIPTION_LAG_SAMPLES = 80_000;

/**
 * Omit on a union keeps only the keys all members share, so it is applied to each request apart to
 * keep `sequence` and `pcm`.
 */
type Action = DictationSpeechRequest extends infer Request
  ? Request extends DictationSpeechRequest
    ? Omit<Request, "sessionId">
    : never
  : never;

/** Turns what is said in one go into text on this computer. */
export function createLocalTranscription(
  { dictationSpeech, onDictationSpeechCancel }: SpeechRoute,
  onFailure: () => void,
  report: HandledReporter = reportHandledError,
): Transcription {
  const sessionId = crypto.randomUUID();
  const waiting: (readonly number[])[] = [];
  let waitingSamples = 0;
  let sequence = 0;
  let isAlive = true;
  let hasLagged = false;
  let sending: Promise<void> | null = null;
  const stopListening = onDictationSpeechCancel((ended) => {
    if (ended === sessionId && isAlive) abort();
  });

  const tell = (message: string, cause?: unknown) => report(new Error(message, { cause }), CALL_SITE);

  async function ask(action: Action): Promise<string> {
    const reply = await dictationSpeech({ ...action, sessionId });
    if (!reply.ok) throw new Error("Local transcription refused", { cause: reply.error });
    return reply.text;
  }

  function end(): void {
    isAlive = false;
    waiting.length = 0;
    stopListening();
  }

  function cancel(): void {
    if (!isAlive) return;
    // Ended first, so that a cancel event that follows for this session does not reach onFailure.
    end();
    ask({ action: "cancel" }).catch((error) => tell("Brainstorm transcription could not cancel", error));
  }

  function abort(): void {
    cancel();
    onFailure();
  }

  function breakOff(message: string, cause?: unknown): void {
    if (!isAlive) return;
    tell(message, cause);
    abort();
  }

  const begun = ask({ action: "begin" }).then(
    () => {},
    (error) => breakOff("Brainstorm transcription could not start", error),
  );

  async function sendWaiting(): Promise<void> {
    await begun;
    // A failed feed empties the queue through breakOff, so the next shift ends the loop.
    for (let pcm = waiting.shift(); pcm; pcm = waiting.shift()) {
      try {
        await ask({ action: "feed", sequence, pcm });
      } catch (error) {
        breakOff("Brainstorm transcription could not feed", error);
      }
      sequence += 1;
      // Subtracted only after the reply: the chunk under way still counts towards the limit.
      waitingSamples -= pcm.length;
    }
    sending = null;
  }

  return {
    cancel,
    feed(pcm) {
      if (!isAlive) return;
      if (waitingSamples + pcm.length > DICTATION_RECORDING_SAMPLE_LIMIT) {
        breakOff("Brainstorm transcription queue exceeded its bound");
        return;
      }
      waiting.push(pcm);
      waitingSamples += pcm.length;
      // Noted once a session: with chunks of 4,000 samples and no reply yet, the 21st makes
      // 84,000.
      if (!hasLagged && waitingSamples > TRANSCRIPTION_LAG_SAMPLES) {
        hasLagged = true;
        recordDictationActivity({ action: "brainstorm-feed-lag", queued_samples: waitingSamples });
      }
      sending ??= sendWaiting();
    },
    async finish() {
      await (sending ?? begun);
      if (!isAlive) return "";
      try {
        const text = await ask({ action: "finish" });
        // A cancel may have come during the wait; the text is then dropped.
        if (!isAlive) return "";
        end();
        return text;
      } catch (error) {
        breakOff("Brainstorm transcription could not finish", error);
        return "";
      }
    },
  };
}
