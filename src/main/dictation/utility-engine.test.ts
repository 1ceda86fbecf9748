import type { EngineRequest } from "@mivo/shared/dictation/engine";
import { expect, it, vi } from "vitest";
import { createEmitter } from "../../../platform/desktop-host/src/events";
import type { UtilityEvents } from "../host";
import { createDictationUtility, DICTATION_IDLE_MS } from "./utility-engine";

const MODEL = "/models/speech";
const path = async () => MODEL;
const reply = (text = "") => ({ ok: true, text });

type Answer = object | "exit" | "silence";

/** Processes that answer as told, and a clock that the test moves. */
function setUp(answer: (request: EngineRequest, backend: string) => Answer = () => reply()) {
  const log: string[] = [];
  const timers = new Map<() => void, number>();
  const engine = createDictationUtility(
    (backend) => {
      const { on, emit } = createEmitter<UtilityEvents>();
      let isGone = false;
      const exit = (code: number) => {
        if (!isGone) queueMicrotask(() => emit("exit", code, null));
        isGone = true;
      };
      log.push(`start ${backend}`);
      return {
        on,
        postMessage(message) {
          const request = message as EngineRequest;
          log.push(request.action);
          const given = answer(request, backend);
          if (given === "exit") exit(1);
          else if (given !== "silence") queueMicrotask(() => emit("message", given));
        },
        kill() {
          log.push("kill");
          exit(0);
        },
      };
    },
    (run, ms) => {
      timers.set(run, ms);
      return () => void timers.delete(run);
    },
  );
  const passIdleTime = () => {
    for (const [run, ms] of timers) if (ms === DICTATION_IDLE_MS) run();
  };
  return { engine, log, passIdleTime };
}

it("keeps the model loaded after a recording, until nobody has spoken for a while", async () => {
  const { engine, log, passIdleTime } = setUp(({ action }) => reply(action === "finish" ? "hello" : ""));
  const first = new AbortController();
  const stream = await engine.start(MODEL, first.signal);
  await stream.feed([0]);
  expect(await stream.finish()).toBe("hello");
  // What ends the recording for everybody else must not end the process.
  first.abort();
  await expect(stream.feed([0])).rejects.toThrow("aborted");

  const second = await engine.reuseWarm(path, new AbortController().signal);
  await second?.finish();
  expect(log).toEqual(["start auto", "load", "feed", "finish", "stream", "finish"]);
  passIdleTime();
  expect(log.at(-1)).toBe("kill");
  expect(engine.reuseWarm(path, new AbortController().signal)).toBeNull();
});

it("forgets a recording that was cancelled before it takes the next", async () => {
  const { engine, log } = setUp();
  const recording = new AbortController();
  await engine.start(MODEL, recording.signal);
  recording.abort();
  await engine.reuseWarm(path, new AbortController().signal);
  expect(log).toEqual(["start auto", "load", "discard", "stream"]);
});

it("ends the process when it is cancelled while it loads", async () => {
  const { engine, log } = setUp(() => "silence");
  const recording = new AbortController();
  const started = engine.start(MODEL, recording.signal);
  recording.abort();
  await expect(started).rejects.toMatchObject({ name: "AbortError" });
  expect(log).toEqual(["start auto", "load", "kill"]);
});

it("loads the model without the graphics card where that does not work", async () => {
  const failure = { reason: "native_failure", native_class: "BackendError" };
  const { engine, log } = setUp((request, backend) =>
    backend === "cpu" ? reply() : { ok: false, error: "error", stage: request.action, failure },
  );
  await engine.start(MODEL, new AbortController().signal);
  expect(log).toEqual(["start auto", "load", "kill", "start cpu", "load"]);
});

it.each([
  ["exit", "utility_exit"],
  [{ ok: "perhaps" }, "invalid_utility_reply"],
] as const)("tells why a recording failed: %j", async (given, reason) => {
  const { engine } = setUp(({ action }) => (action === "feed" ? given : reply()));
  const stream = await engine.start(MODEL, new AbortController().signal);
  await expect(stream.feed([0])).rejects.toMatchObject({ failure: { reason } });
});

it("does not go on with another model than the one that it loaded", async () => {
  const { engine } = setUp();
  await (await engine.start(MODEL, new AbortController().signal)).finish();
  const gone = vi.fn(async () => null);
  await expect(engine.reuseWarm(gone, new AbortController().signal)).rejects.toMatchObject({
    failure: { reason: "model_verification" },
  });
});
