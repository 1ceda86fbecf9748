import { beforeEach, expect, it } from "vitest";
import {
  clearStopTracking,
  observeSessionState,
  type PendingStop,
  pendingStop,
  setPendingStop,
  stopSignal,
} from "./stops";

beforeEach(clearStopTracking);

const newStop = (pending = true): PendingStop => ({
  pending,
  observedStopped: false,
  outcome: Promise.resolve(null),
});

it("keeps a stop until it was answered and the session was seen to end, in either order", () => {
  const first = newStop();
  setPendingStop("s", first);
  observeSessionState("s", "running");
  expect(first.observedStopped).toBe(false);
  observeSessionState("s", "cancelled");
  expect([first.observedStopped, pendingStop("s")]).toEqual([true, first]);

  const second = newStop();
  setPendingStop("s", second);
  second.pending = false;
  observeSessionState("s", "done");
  expect(pendingStop("s")).toBe(second);
  observeSessionState("s", "dead");
  expect(pendingStop("s")).toBeUndefined();
});

it("stops what is in delivery when the request comes, not what sets out afterwards", () => {
  const stop = newStop();
  const before = stopSignal("s");
  setPendingStop("s", stop);
  expect([before.aborted, before.reason, stopSignal("s").aborted]).toEqual([true, stop, false]);
});
