import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import { beforeEach, expect, it, vi } from "vitest";
import { type LaunchEntry, launchAccepted, launchObserver, launchOnce, launchStopped } from "./launches";
import {
  clearStopTracking,
  linkChildStop,
  observeSessionState,
  type PendingStop,
  pendingStop,
  setPendingStop,
  unlinkChildStop,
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

it("stops what is in delivery when the request comes, not what follows its answer", () => {
  const stop = newStop();
  linkChildStop("s", "before");
  setPendingStop("s", stop);
  linkChildStop("s", "during");
  stop.pending = false;
  linkChildStop("s", "after");
  setPendingStop("s", null);
  expect(["before", "during", "after"].map((child) => pendingStop("s", child))).toEqual([
    stop,
    stop,
    undefined,
  ]);
  unlinkChildStop("before");
  expect(pendingStop("s", "before")).toBeUndefined();
});

const STARTED_AT = 100;
type Step = "accept" | readonly [state: SessionState, lastEventAt: number | null];

it.each<[name: string, steps: readonly Step[], stop: LaunchEntry["stop"], opened: boolean]>([
  ["a status of the time before", [["failed", 99]], undefined, false],
  ["the status that the start found", [["failed", 100]], undefined, false],
  ["a new end before the start was taken", [["failed", 101]], "observed", false],
  [
    "an end after it was seen open",
    [
      ["running", 101],
      ["failed", null],
    ],
    "ambiguous",
    true,
  ],
  ["an end after it was taken", ["accept", ["failed", 101]], "ambiguous", false],
  ["an end, then taken", [["failed", 101], "accept"], undefined, false],
  [
    "an old end after it was seen open",
    [
      ["running", 110],
      ["failed", 105],
    ],
    undefined,
    true,
  ],
])("judges %s", async (_name, steps, stop, opened) => {
  let entry: LaunchEntry | undefined;
  let end = () => {};
  const launch = launchOnce("s", STARTED_AT, async (own) => {
    entry = own;
    await new Promise<void>((resolve) => {
      end = resolve;
    });
  });
  await Promise.resolve();
  for (const step of steps) {
    if (step === "accept") entry?.acknowledge();
    else observeSessionState("s", ...step);
  }
  expect([entry?.stop, entry?.opened]).toEqual([stop, opened]);
  expect(launchStopped("s")).toBe(stop !== undefined && entry?.accepted === true);
  end();
  await launch;
  expect(launchAccepted("s")).toBe(steps.includes("accept"));
});

it("runs one start per session, and drops what was read across a change of it", async () => {
  const run = vi.fn(async (entry: LaunchEntry) => entry.acknowledge());
  const beforeStart = launchObserver("s");
  const both = [launchOnce("s", null, run), launchOnce("s", null, run)];
  expect(run).not.toHaveBeenCalled();
  const beforeAccepted = launchObserver("s");
  await Promise.all(both);
  expect(run).toHaveBeenCalledOnce();
  expect([beforeStart("running"), beforeAccepted("running")]).toEqual([false, false]);

  observeSessionState("s", "failed");
  expect(launchStopped("s")).toBe(true);
  expect(launchObserver("s")("running")).toBe(true);
  expect(launchStopped("s")).toBe(false);
  expect(launchObserver("s")("failed")).toBe(true);
  expect(launchAccepted("s")).toBe(false);
});
