/*
 * Checks on a fake clock when batched events reach the session store. A subscriber notes the time
 * and each session's event count at every change, so one entry stands for one batch.
 */
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { getAllSessionEvents, resetSessionEvents, subscribeAllSessionEvents } from "../stores/session-events";
import { createEventBatcher } from "./event-batcher";

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  resetSessionEvents();
});
afterEach(() => {
  vi.useRealTimers();
});

const schedule = (callback: () => void, ms: number) => {
  const timer = setTimeout(callback, ms);
  return () => clearTimeout(timer);
};
const frame = (session_id: string, seq: number) => {
  const event: SessionEvent = { type: "done", seq, at: 0, payload: { summary: null } };
  return { session_id, event };
};

it("changes the store once per batch, when events pause or after 200 ms", () => {
  const changes: string[] = [];
  const stop = subscribeAllSessionEvents(() => {
    const lengths = [...getAllSessionEvents()].map(([id, { length }]) => `${id}${length}`);
    changes.push(`${Date.now()}: ${lengths.join(" ")}`);
  });
  const batcher = createEventBatcher(schedule);
  batcher.add(frame("a", 1));
  batcher.add(frame("b", 1));
  vi.advanceTimersByTime(100);
  // Events 2 to 32 come 10 ms apart, from 100 to 400 ms, too close together to count as a pause.
  for (let seq = 2; seq <= 32; seq += 1) {
    batcher.add(frame("a", seq));
    vi.advanceTimersByTime(10);
  }
  vi.advanceTimersByTime(100);
  batcher.add(frame("a", 99));
  batcher.drop();
  vi.advanceTimersByTime(100);
  stop();
  // The pause is 16 ms: 0 gives 16, and 400 gives 416. The batch begun at 100 is cut off at 300,
  // before event 22 is added, hence a21. Event 99 was dropped and leaves no entry.
  expect(changes).toEqual(["16: a1 b1", "300: a21 b1", "416: a32 b1"]);
});
