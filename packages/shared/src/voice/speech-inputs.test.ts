import { expect, it, vi } from "vitest";
import {
  DICTATION_RECORDING_SAMPLE_LIMIT,
  type DictationSpeechReply,
  VAD_FRAME_SAMPLES,
} from "../dictation/contract";
import { createLocalTranscription } from "./local-transcription";
import { detectSpeech } from "./speech-detection";
import type { SpeechRoute } from "./speech-route";

type Request = Parameters<SpeechRoute["dictationSpeech"]>[0];

/** An engine that answers only when the test says so. */
function slowEngine(answer: (request: Request) => DictationSpeechReply = () => ({ ok: true, text: "" })) {
  const asked: Request[] = [];
  const waiting: (() => void)[] = [];
  let cancelled = (_sessionId: string) => {};
  const route: SpeechRoute = {
    dictationSpeech(request) {
      asked.push(request);
      return new Promise((resolve) => waiting.push(() => resolve(answer(request))));
    },
    onDictationSpeechCancel(listener) {
      cancelled = listener;
      return () => {};
    },
  };
  return {
    route,
    asked,
    actions: () => asked.map((request) => ("sequence" in request ? request.sequence : request.action)),
    cancel: (sessionId = asked[0]?.sessionId ?? "") => cancelled(sessionId),
    /** Answers all there is, and what comes of that. */
    async run() {
      for (let idle = 0; idle < 20; idle += 1) {
        for (const reply of waiting.splice(0)) {
          reply();
          idle = 0;
        }
        await Promise.resolve();
      }
    },
  };
}

const sound = (samples: number) => Array<number>(samples).fill(0);

it("writes down what was said, one request after the other", async () => {
  const engine = slowEngine(({ action }) => ({ ok: true, text: action === "finish" ? "Hello." : "" }));
  const onFailure = vi.fn();
  const transcription = createLocalTranscription(engine.route, onFailure);
  for (let frame = 0; frame < 3; frame += 1) transcription.feed(sound(512));
  const text = transcription.finish();
  expect(engine.actions()).toEqual(["begin"]);
  engine.cancel("another");
  await engine.run();
  expect(await text).toBe("Hello.");
  expect(engine.actions()).toEqual(["begin", 0, 1, 2, "finish"]);
  transcription.cancel();
  expect([engine.asked.length, onFailure.mock.calls.length]).toEqual([5, 0]);
});

it.each<[string, (engine: ReturnType<typeof slowEngine>, feed: (pcm: number[]) => void) => void]>([
  ["the engine gives up", (engine) => engine.cancel()],
  [
    "more waits than a recording can hold",
    (_engine, feed) => {
      feed(sound(DICTATION_RECORDING_SAMPLE_LIMIT));
      feed(sound(1));
    },
  ],
])("ends a transcription once when %s", async (_name, breaks) => {
  const engine = slowEngine();
  const onFailure = vi.fn();
  const transcription = createLocalTranscription(engine.route, onFailure, () => {});
  breaks(engine, transcription.feed);
  breaks(engine, transcription.feed);
  const text = transcription.finish();
  await engine.run();
  expect(await text).toBe("");
  expect([engine.actions(), onFailure.mock.calls.length]).toEqual([["begin", "cancel"], 1]);
});

it("drops the oldest frames when scoring falls behind, and tells that once", async () => {
  const engine = slowEngine(() => ({ ok: true, text: "", probability: 0.7 }));
  const report = vi.fn();
  const scored: number[] = [];
  const microphone = new AbortController();
  const starting = detectSpeech(
    engine.route,
    microphone.signal,
    (pcm) => scored.push(pcm[0] ?? -1),
    () => {},
    report,
  );
  await engine.run();
  const detection = await starting;
  for (let frame = 0; frame < 20; frame += 1) detection(Array<number>(VAD_FRAME_SAMPLES).fill(frame / 100));
  const drained = detection.drain();
  await engine.run();
  await drained;
  expect(scored).toEqual(Array.from({ length: 16 }, (_, index) => (index + 4) / 100));
  expect(engine.actions().slice(1)).toEqual(Array.from({ length: 16 }, (_, index) => index));
  expect(report.mock.calls.map(([, context]) => context.vadCapture)).toEqual([
    { cause: "queue_backlog", queue_length: 16, oldest_queued_ms: expect.any(Number), frames_scored: 0 },
  ]);
  microphone.abort();
  expect(engine.actions().at(-1)).toBe("vad-end");
});

it.each([
  ["blocked", "NotAllowedError"],
  ["busy", "Error"],
] as const)("does not begin where the microphone is %s", async (error, name) => {
  const engine = slowEngine(({ action }) =>
    action === "vad-begin" ? { ok: false, error } : { ok: true, text: "" },
  );
  const starting = detectSpeech(
    engine.route,
    new AbortController().signal,
    () => {},
    () => {},
  );
  const refused = expect(starting).rejects.toMatchObject({ name });
  await engine.run();
  await refused;
  expect(engine.actions()).toEqual(["vad-begin", "vad-end"]);
});
