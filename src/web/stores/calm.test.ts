import { createExternalStore } from "@mivo/shared/stores/external-store";
import { expect, it } from "vitest";
import { calmStore } from "./calm";

it("tells the first of many changes at once and the others together, and nobody who has left", () => {
  let later: (() => void)[] = [];
  const pass = () => {
    const due = later;
    later = [];
    for (const run of due) run();
  };
  const store = createExternalStore(0);
  const calm = calmStore(store, (run) => {
    later.push(run);
    return () => (later = later.filter((other) => other !== run));
  });
  const told: number[] = [];
  const leave = calm.subscribe(() => told.push(calm.getSnapshot()));
  for (const value of [1, 2, 3]) store.set(value);
  expect([told, calm.getSnapshot()]).toEqual([[1], 1]);
  pass();
  pass();
  store.set(4);
  expect(told).toEqual([1, 3, 4]);

  leave();
  store.set(5);
  expect([told.length, later.length, calm.getSnapshot()]).toEqual([3, 0, 5]);
});
