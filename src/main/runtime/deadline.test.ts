/*
 * Checks, on fake timers, when a deadline blames the computer's sleep: for a timeout that fires
 * late, and for a connection lost while the power epoch moved.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createDeadline } from "./deadline";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each([
  [0, false],
  [6000, true],
])("a timer that fires %i ms late means sleep: %s", (late, slept) => {
  const deadline = createDeadline(() => 0, 2000);
  // Moves the clock but not the timers: with 6000, a timer due at 2000 fires at 8000, past the
  // 5000 ms allowed.
  vi.setSystemTime(Date.now() + late);
  vi.advanceTimersByTime(2000);
  expect(deadline.signal.reason).toMatchObject({ name: "TimeoutError" });
  expect(deadline.interrupted(deadline.signal.reason)).toBe(slept);
});

it("blames a lost connection on a sleep or wake since the start, and nothing else", () => {
  let epoch = 0;
  const deadline = createDeadline(() => epoch, 2000);
  const lost = Object.assign(new Error("gone"), { code: "ECONNRESET" });
  expect(deadline.interrupted(lost)).toBe(false);
  epoch += 1;
  expect(deadline.interrupted(lost)).toBe(true);
  expect(deadline.interrupted(new Error("refused"))).toBe(false);
  deadline.dispose();
});
