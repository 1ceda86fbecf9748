import { EngineRequestSchema } from "@mivo/shared/dictation/engine";
import type { z } from "zod";
import { openSpeechDetection } from "./speech-detection";
import { openTranscription } from "./transcription";

// Started by the main process: writes down speech, or with MIVO_DICTATION_VAD=1 tells speech from other sounds.

interface Engine {
  begin(): void;
  feed(pcm: readonly number[]): { readonly text: string; readonly probability?: number };
  finish(): Promise<string>;
}

async function openEngine(path: string): Promise<Engine> {
  if (process.env.MIVO_DICTATION_VAD === "1") {
    const { begin, feed } = openSpeechDetection(path);
    return { begin, feed: (pcm) => ({ text: "", probability: feed(pcm) }), finish: async () => "" };
  }
  const { begin, feed, finish } = await openTranscription(path, process.env.MIVO_DICTATION_LANGUAGE);
  return {
    begin,
    feed(pcm) {
      feed(pcm);
      return { text: "" };
    },
    finish,
  };
}

let engine: Engine | undefined;

async function answer(request: z.output<typeof EngineRequestSchema>) {
  if (request.action === "load") engine = await openEngine(request.path);
  if (!engine) throw new Error("No model is loaded");
  switch (request.action) {
    case "load":
    case "stream":
    case "discard":
      engine.begin();
      return { text: "" };
    case "feed":
      return engine.feed(request.pcm);
    case "finish":
      return { text: await engine.finish() };
  }
}

process.on("message", async (message) => {
  const { data } = EngineRequestSchema.safeParse(message);
  try {
    if (!data) throw new Error("Invalid request");
    process.send?.({ ok: true, ...(await answer(data)) });
  } catch {
    process.send?.({ ok: false, error: "error", ...(data && { stage: data.action }) });
  }
});
// Mivo has gone, or wants this one to go: what it unpacked goes too.
for (const event of ["disconnect", "SIGTERM"]) process.once(event, () => process.exit());
