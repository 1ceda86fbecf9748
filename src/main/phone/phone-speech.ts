import { VAD_FRAME_SAMPLES } from "@mivo/shared/dictation/contract";
import type { HandledReporter } from "@mivo/shared/report/handled";
import type { BrainstormCollaborators } from "@mivo/shared/voice/conversation";
import { createLocalTranscription } from "@mivo/shared/voice/local-transcription";
import { detectSpeechWhenLoaded, type SpeechDetection } from "@mivo/shared/voice/speech-detection";
import type { SpeechRoute } from "@mivo/shared/voice/speech-route";
import type { Dictation } from "../dictation/create-dictation";

const BYTES_PER_SAMPLE = 2;
/** Sound comes in bursts where the network stood still, and detection drops what it cannot take at once. */
const FRAMES_AT_ONCE = 8;
/** Five seconds: by then detection is too slow, and may drop some. */
const WAITING_LIMIT = 156;

/** A caller's voice on its way to this computer's ears. */
export function createPhoneSpeech(
  { phoneSpeech }: Pick<Dictation, "phoneSpeech">,
  allowsBargeIn: boolean,
  report: HandledReporter,
) {
  let detection: SpeechDetection | null = null;
  let samples: number[] = [];
  let waiting: (readonly number[])[] = [];
  let feeding: Promise<void> | null = null;

  async function feed(own: SpeechDetection): Promise<void> {
    while (waiting.length > 0 && detection === own) {
      for (const frame of waiting.splice(0, FRAMES_AT_ONCE)) own(frame);
      await own.drain();
    }
    feeding = null;
  }

  const transcribes: SpeechRoute = {
    dictationSpeech: (request) => phoneSpeech(request),
    onDictationSpeechCancel: () => () => {},
  };

  function detects(): SpeechRoute {
    let tellCancelled = (_sessionId: string) => {};
    return {
      dictationSpeech: (request) => phoneSpeech(request, (sessionId) => tellCancelled(sessionId)),
      onDictationSpeechCancel(listener) {
        tellCancelled = listener;
        return () => {
          tellCancelled = () => {};
        };
      },
    };
  }

  const capture: BrainstormCollaborators["capture"] = async (
    ...[onFrame, signal, , onBargeIn, onFailure, stats]
  ) => {
    const opened = await detectSpeechWhenLoaded(detects(), signal, onFrame, onFailure, report, stats);
    if (signal.aborted) return;
    signal.addEventListener("abort", () => {
      if (detection === opened) detection = null;
    });
    samples = [];
    waiting = [];
    detection = opened;
    onBargeIn(allowsBargeIn);
  };

  return {
    capture,
    transcribe: (onFailure: () => void) => createLocalTranscription(transcribes, onFailure, report),
    /** Takes 16-bit samples, 16000 a second. */
    microphone(pcm: Uint8Array): void {
      if (!detection) return;
      const view = new DataView(pcm.buffer, pcm.byteOffset, pcm.byteLength);
      for (let at = 0; at + BYTES_PER_SAMPLE <= pcm.byteLength; at += BYTES_PER_SAMPLE) {
        samples.push(view.getInt16(at, true) / 32_768);
        if (samples.length < VAD_FRAME_SAMPLES) continue;
        waiting.push(samples);
        samples = [];
      }
      if (waiting.length > WAITING_LIMIT) for (const frame of waiting.splice(0)) detection(frame);
      if (waiting.length > 0) feeding ??= feed(detection);
    },
    /** Settles once all that was said so far has been heard; nothing more is. */
    async finish(): Promise<void> {
      await feeding;
      const last = detection;
      detection = null;
      if (!last) return;
      if (samples.length > 0) last([...samples, ...Array(VAD_FRAME_SAMPLES - samples.length).fill(0)]);
      samples = [];
      await last.drain();
    },
  };
}
