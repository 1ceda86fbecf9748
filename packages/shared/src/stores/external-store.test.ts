/*
 * Pins down when listeners of an external store are called, and that changing an entry never
 * alters a map handed out earlier.
 */
import { expect, it } from "vitest";
import { createExternalStore, setStoreEntry } from "./external-store";

it("calls each listener once per set, over the live set of listeners", () => {
  const store = createExternalStore("a");
  const calls: string[] = [];
  const last = () => calls.push(`last ${store.getSnapshot()}`);
  const late = () => calls.push(`late ${store.getSnapshot()}`);
  store.subscribe(() => {
    calls.push(`first ${store.getSnapshot()}`);
    if (store.getSnapshot() === "b") {
      // Both changes happen while "b" is being announced: "last" is dropped before its turn, and
      // "late" is still reached in the same round.
      removeLast();
      store.subscribe(late);
    }
  });
  const removeLast = store.subscribe(last);
  store.subscribe(last);

  store.set("a");
  store.set("b");
  expect(calls).toEqual(["first a", "last a", "first b", "late b"]);
});

it("replaces the map of a store for each entry set or deleted", () => {
  const store = createExternalStore<ReadonlyMap<string, number>>(new Map());
  const empty = store.getSnapshot();
  let notified = 0;
  store.subscribe(() => {
    notified += 1;
  });
  // Deleting a missing key still builds a new map and notifies, hence two notifications in the
  // end.
  setStoreEntry(store, "a", null);
  expect(store.getSnapshot()).not.toBe(empty);
  setStoreEntry(store, "a", 1);
  expect([...store.getSnapshot()]).toEqual([["a", 1]]);
  expect([...empty]).toEqual([]);
  expect(notified).toBe(2);
});
