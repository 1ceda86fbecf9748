/*
 * Runs the frame scheduler on fake timers and compares the frames it reports with the call state,
 * the voice level and the stillness that each test sets.
 */
import { createExternalStore } from "@mivo/shared/stores/external-store";
import type { CallState } from "@mivo/shared/voice/conversation";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type MascotFrame, scheduleMascotFrames } from "./frames";

const TICK = 1000 / 15;

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * The level sits in an object because the scheduler reads it through a callback, so a test can
 * change it midway.
 */
function startMascot(first: CallState) {
  const state = createExternalStore(first);
  const stillness = createExternalStore(false);
  const voice = { level: 0 };
  const frames: MascotFrame[] = [];
  const stop = scheduleMascotFrames(
    state,
    () => voice.level,
    (frame) => frames.push(frame),
    stillness,
  );
  return { state, stillness, voice, frames, stop };
}

it("opens and closes the mouth step by step with the voice, without fluttering", () => {
  const { voice, frames } = startMascot("speaking");
  // Gives the latest frame after each tick, so a frame that is held shows up repeatedly.
  const frameAfterTicks = (count: number) =>
    Array.from({ length: count }, () => {
      vi.advanceTimersByTime(TICK);
      return frames.at(-1);
    });
  voice.level = 0.2;
  // Each mouth position holds for two ticks, on the way up as on the way down.
  expect(frameAfterTicks(5)).toEqual(["base", "talk-half", "talk-half", "talk-open", "talk-open"]);
  voice.level = 0;
  expect(frameAfterTicks(4)).toEqual(["talk-open", "talk-open", "talk-half", "talk-half"]);
  expect(frameAfterTicks(2)).toContain("base");
});

it("blinks only in a live call, now and then twice, and stands still when nothing may move", () => {
  const random = vi.spyOn(Math, "random").mockReturnValue(0);
  const { state, stillness, frames, stop } = startMascot("idle");
  vi.advanceTimersByTime(20_000);
  expect(frames).toEqual(["base"]);

  state.set("listening");
  // With random at 0 the first blink comes after 3000 ms and lasts 150; the eyes are open for 250,
  // then closed for 150 again.
  vi.advanceTimersByTime(3000 + 150 + 250 + 150);
  // `splice(0)` empties the list, so the next check sees new frames only.
  expect(frames.splice(0)).toEqual(["base", "attentive", "blink", "attentive", "blink", "attentive"]);
  random.mockReturnValue(0.5);
  vi.advanceTimersByTime(2999);
  expect(frames).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(frames.splice(0)).toEqual(["blink"]);

  stillness.set(true);
  vi.advanceTimersByTime(20_000);
  expect(frames.splice(0)).toEqual(["base"]);
  stillness.set(false);
  expect(frames.splice(0)).toEqual(["attentive"]);

  stop();
  state.set("thinking");
  vi.advanceTimersByTime(20_000);
  expect(frames).toEqual([]);
  // A timer left pending would outlive the mascot.
  expect(vi.getTimerCount()).toBe(0);
});
