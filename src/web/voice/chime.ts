import { reportHandledError } from "@mivo/shared/report/handled";

const TONES = [
  { at: 0, frequency: 660 },
  { at: 0.095, frequency: 880 },
] as const;
const LOUDNESS = 0.045;
const RISE_S = 0.012;
const TONE_S = 0.085;
const END_S = 0.19;

/** Two short tones that say: I am listening. Settles when they are over; a hidden page stays silent. */
export async function playStartBeep(): Promise<void> {
  if (document.hidden) return;
  const context = new AudioContext();
  let noteHidden = () => {};
  const hidden = new Promise<void>((resolve) => {
    noteHidden = () => {
      if (document.hidden) resolve();
    };
  });
  document.addEventListener("visibilitychange", noteHidden);
  try {
    await Promise.race([context.resume(), hidden]);
    if (document.hidden) return;
    const tone = new OscillatorNode(context);
    const volume = new GainNode(context, { gain: 0 });
    tone.connect(volume).connect(context.destination);
    const start = context.currentTime;
    for (const { at, frequency } of TONES) {
      tone.frequency.setValueAtTime(frequency, start + at);
      volume.gain.setValueAtTime(0, start + at);
      volume.gain.linearRampToValueAtTime(LOUDNESS, start + at + RISE_S);
      volume.gain.linearRampToValueAtTime(0, start + at + TONE_S);
    }
    const ended = new Promise((resolve) => tone.addEventListener("ended", resolve, { once: true }));
    tone.start(start);
    tone.stop(start + END_S);
    await Promise.race([ended, hidden]);
  } finally {
    document.removeEventListener("visibilitychange", noteHidden);
    await context.close();
  }
}

/** Says that Mivo listens now; nobody waits for it. */
export function playDictationChime(): void {
  playStartBeep().catch((cause) =>
    reportHandledError(new Error("Dictation chime output failed", { cause }), { site: "dictation.capture" }),
  );
}
