/*
 * Runs a spectrum analyser on a stream, in an audio context of its own that is closed with it.
 */
import { reportHandledError } from "@mivo/shared/report/handled";
import { createSpectrumAnalyser, type Spectrum } from "./spectrum";

/** Tells what a stream sounds like, until the returned function is called. */
export function attachCallAnalyser(
  stream: MediaStream,
  onSpectrum: (spectrum: Spectrum) => void,
): () => void {
  // Without Web Audio no spectrum is reported, but the caller still gets a function to call.
  if (!("AudioContext" in globalThis)) return () => {};
  const context = new AudioContext();
  const source = context.createMediaStreamSource(stream);
  const stop = createSpectrumAnalyser(context, source, onSpectrum);
  return () => {
    stop();
    source.disconnect();
    // Closing a closed context rejects, so a second stop is reported as expected instead of being
    // left unhandled.
    context.close().catch((cause) => {
      const error = new Error("Phone call analyser already closed", { cause });
      reportHandledError(error, { site: "browser.phone-call.analyser-close", expected: "cancel" });
    });
  };
}
