import { reportHandledError } from "@mivo/shared/report/handled";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { prefersReducedMotion } from "../device/motion";
import { SPECTRUM_BANDS, SPECTRUM_FLOOR, type Spectrum } from "./spectrum";

const RATE = 24_000;
/** Between a frame's arrival and its sound, so that the next one comes in time. */
const LEAD_SECONDS = 0.02;

/** How loud each eighth of the samples is. */
function spectrumOf(samples: Float32Array): Spectrum {
  const parts = SPECTRUM_BANDS.length;
  return SPECTRUM_FLOOR.map((lowest, part) => {
    const from = Math.floor((part * samples.length) / parts);
    const to = Math.floor(((part + 1) * samples.length) / parts);
    return samples.subarray(from, to).reduce((level, sample) => Math.max(level, Math.abs(sample)), lowest);
  });
}

/** The bytes may begin anywhere in memory, where numbers of two bytes may not. */
function samplesOf(pcm: Uint8Array): Float32Array<ArrayBuffer> {
  const view = new DataView(pcm.buffer, pcm.byteOffset, pcm.byteLength);
  return Float32Array.from({ length: pcm.length / 2 }, (_, index) => view.getInt16(2 * index, true) / 32_768);
}

/** Plays 16-bit samples, 24000 a second, frame after frame without a gap. */
export function createPcmPlayer() {
  const spectrum = createExternalStore(SPECTRUM_FLOOR);
  let context: AudioContext | null = null;
  let analyser: AnalyserNode | null = null;
  /** What is still to be heard, in its order, and what it looks like. */
  const playing = new Map<AudioBufferSourceNode, Spectrum>();
  /** When the last frame ends. */
  let end = 0;
  let finishDrain = () => {};

  function becomeSilent(): void {
    spectrum.set(SPECTRUM_FLOOR);
    finishDrain();
  }
  function clear(): void {
    for (const source of playing.keys()) {
      source.onended = null;
      source.stop();
      source.disconnect();
    }
    playing.clear();
    end = 0;
    becomeSilent();
  }

  return {
    spectrum,
    level(): number {
      if (!analyser || playing.size === 0) return 0;
      const samples = new Float32Array(analyser.fftSize);
      analyser.getFloatTimeDomainData(samples);
      return Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length);
    },
    async start(): Promise<void> {
      context ??= new AudioContext();
      await context.resume();
    },
    frame(pcm: Uint8Array): void {
      if (!context) return;
      if (!analyser) {
        analyser = new AnalyserNode(context, { fftSize: 1024 });
        analyser.connect(context.destination);
      }
      const samples = samplesOf(pcm);
      const buffer = new AudioBuffer({ length: samples.length, sampleRate: RATE });
      buffer.copyToChannel(samples, 0);
      const source = new AudioBufferSourceNode(context, { buffer });
      source.connect(analyser);
      source.onended = () => {
        source.disconnect();
        playing.delete(source);
        const [next] = playing.values();
        if (next) spectrum.set(next);
        else becomeSilent();
      };
      const start = Math.max(end, context.currentTime + LEAD_SECONDS);
      source.start(start);
      end = start + buffer.duration;
      // A whole sentence may come long before it is heard.
      const look = prefersReducedMotion() ? SPECTRUM_FLOOR : spectrumOf(samples);
      if (playing.size === 0) spectrum.set(look);
      playing.set(source, look);
    },
    clear,
    /** Settles once all is heard, or cleared. */
    drain(): Promise<void> {
      if (playing.size === 0) return Promise.resolve();
      return new Promise((resolve) => {
        finishDrain = resolve;
      });
    },
    close(): void {
      clear();
      context?.close().catch((cause) => {
        const error = new Error("Voice playback could not close", { cause });
        reportHandledError(error, { site: "voice.playback-close" });
      });
      context = null;
      analyser = null;
    },
  };
}
