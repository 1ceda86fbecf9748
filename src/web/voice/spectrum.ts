import { LOWEST_LEVEL, SPECTRUM_FLOOR, type Spectrum } from "@mivo/shared/voice/spectrum";
import { lessMotion, prefersReducedMotion } from "../device/motion";

export { SPECTRUM_FLOOR, type Spectrum };

/** The analyser's bins of each band, from the first up to the second. */
export const SPECTRUM_BANDS = [
  [1, 2],
  [2, 4],
  [4, 8],
  [8, 16],
  [16, 24],
  [24, 40],
  [40, 64],
  [64, 128],
] as const;

/** For whoever wants nothing to move. */
const SPECTRUM_FLAT: Spectrum = SPECTRUM_BANDS.map(() => 0.5);

/** Tells with each frame of the display what the source sounds like, as long as that changes. */
export function createSpectrumAnalyser(
  context: AudioContext,
  source: AudioNode,
  onSpectrum: (spectrum: Spectrum) => void,
): () => void {
  const analyser = new AnalyserNode(context, { fftSize: 256, smoothingTimeConstant: 0 });
  source.connect(analyser);
  const bins = new Uint8Array(analyser.frequencyBinCount);
  const motion = lessMotion();
  let last = SPECTRUM_FLOOR;
  let frame = 0;

  function sample(): void {
    frame = requestAnimationFrame(sample);
    analyser.getByteFrequencyData(bins);
    const next = SPECTRUM_BANDS.map(([from, to]) =>
      Math.max(LOWEST_LEVEL, Math.max(...bins.subarray(from, to)) / 255),
    );
    if (next.every((level, band) => level === last[band])) return;
    last = next;
    onSpectrum(next);
  }
  function start(): void {
    cancelAnimationFrame(frame);
    if (prefersReducedMotion()) onSpectrum(SPECTRUM_FLAT);
    else sample();
  }
  motion.addEventListener("change", start);
  start();
  return () => {
    motion.removeEventListener("change", start);
    cancelAnimationFrame(frame);
    source.disconnect(analyser);
  };
}
