import { readFileSync } from "node:fs";
import { gunzipSync } from "node:zlib";
import { unpackTar } from "@mivo/shared/values/tar";
import type { Speaker } from "./speaker";

// eSpeak NG speaks Norwegian and Portuguese. It is under the GPL, and so stays in this process of its own.

interface Synthesizer {
  set_voice(name: string): number;
  set_rate(wordsAMinute: number): number;
  get_samplerate(): number;
  /** Goes on until the listener answers true. */
  synthesize(text: string, hear: (samples: Int16Array | null) => boolean): void;
}

interface SynthesizerModule {
  default(options: object): Promise<{ eSpeakNGWorker: new () => Synthesizer }>;
}

const USUAL_RATE = 165;

/** How words are written that Norwegian has from elsewhere, so that they sound as people say them. */
function readLexicon(path: string | undefined): ReadonlyMap<string, string> {
  if (path === undefined) return new Map();
  const lines = gunzipSync(readFileSync(path)).toString("utf8").trim().split("\n");
  return new Map(lines.map((line) => line.split("\t") as [string, string]));
}

export async function openEspeak(model: string, lexiconPath?: string): Promise<(voice: string) => Speaker> {
  const files = new Map(unpackTar(readFileSync(model)).map(({ path, content }) => [path, content]));
  const code = Buffer.from(files.get("espeak-ng.js") ?? "").toString("base64");
  const program: SynthesizerModule = await import(`data:text/javascript;base64,${code}`);
  const data = Uint8Array.from(files.get("espeak-ng.data") ?? []).buffer;
  const { eSpeakNGWorker } = await program.default({
    getPreloadedPackage: () => data,
    locateFile: (name: string) => name,
  });
  const synthesizer = new eSpeakNGWorker();
  const rate = synthesizer.get_samplerate();
  const lexicon = readLexicon(lexiconPath);
  const respell = (text: string) =>
    text.replace(/\p{L}+/gu, (word) => lexicon.get(word.toLowerCase()) ?? word);

  return (voice) => (sentence, speed, hear) => {
    synthesizer.set_voice(voice);
    synthesizer.set_rate(Math.round(USUAL_RATE * speed));
    const text = voice.startsWith("nb") ? respell(sentence) : sentence;
    synthesizer.synthesize(text, (samples) => samples !== null && hear(samples, rate));
  };
}
