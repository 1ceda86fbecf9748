/*
 * Pins the thresholds between the stages of a wait and the clock text made from milliseconds.
 */
import { expect, it } from "vitest";
import { formatElapsed, START_WAIT_LIMIT_MS, startingStage } from "./waits";

it("calls a start long after a while, and slow only near its limit", () => {
  // The limit is 90,000 ms and the margin 10,000, so slow begins at exactly 80,000.
  const stages = [19_999, 20_000, 79_999, 80_000];
  expect(stages.map((ms) => startingStage(ms, START_WAIT_LIMIT_MS))).toEqual([
    "starting",
    "still",
    "still",
    "slow",
  ]);
  // Without a limit the slow threshold is infinite, so even an hour stays "still".
  expect(startingStage(3_600_000)).toBe("still");
});

it.each([
  [-5, "0:00"],
  [65_999, "1:05"],
  [600_000, "10:00"],
])("writes %i ms as %s", (ms, text) => {
  expect(formatElapsed(ms)).toBe(text);
});
