/*
 * Checks that a stop aborts work already in delivery, and that a chat's messages wait for all that
 * holds them up.
 */
import { expect, it } from "vitest";
import { holdUpMessages, pendingStop, setPendingStop, stopSignal, untilFree } from "./stops";

it("stops what is in delivery when the request comes, not what sets out afterwards", async () => {
  const stop = Promise.resolve(null);
  const before = stopSignal("s");
  setPendingStop("s", stop);
  expect([before.aborted, before.reason, stopSignal("s").aborted]).toEqual([true, stop, false]);
  // The stored promise includes its own removal from the map, so the entry is gone once this wait
  // ends.
  await pendingStop("s");
  expect(pendingStop("s")).toBeUndefined();
});

it("holds a chat's messages up until all is over that they wait for, or until that fails", async () => {
  const order: string[] = [];
  const step = (name: string, ms: number) =>
    new Promise<null>((resolve) => setTimeout(() => resolve(null), ms)).then(() => {
      order.push(name);
      return null;
    });
  holdUpMessages("c", step("first", 20));
  holdUpMessages("c", step("second", 5));
  expect(await untilFree("c")).toBeNull();
  // "second" is over after 5 ms, "first" after 20; sorting leaves just the question whether both
  // are.
  expect(order.toSorted()).toEqual(["first", "second"]);

  const failure = { code: "invalid_state", message: "No" } as const;
  holdUpMessages("c", Promise.resolve(failure));
  expect([await untilFree("c"), await untilFree("c")]).toEqual([failure, null]);
});
