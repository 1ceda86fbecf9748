/*
 * Runs structurallyEqual over a table of value pairs, expecting the same verdict in both orders.
 */
import { expect, it } from "vitest";
import { structurallyEqual } from "./equality";

/**
 * One instance for both sides of a row: dates equal only themselves, even at the same time.
 */
const time = new Date(0);

it.each<[a: unknown, b: unknown, equal: boolean]>([
  [0, -0, false],
  [Number.NaN, Number.NaN, true],
  [null, {}, false],
  [{ a: [1, { b: "c" }] }, { a: [1, { b: "c" }] }, true],
  [{ a: 1, b: 2 }, { b: 2, a: 1 }, true],
  [{ a: 1 }, { a: 1, b: undefined }, false],
  [{ a: undefined }, { b: undefined }, false],
  [{ toString: undefined }, { a: undefined }, false],
  [[1, 2], [1, 2, 3], false],
  [[1, 2], { 0: 1, 1: 2 }, false],
  [Object.create(null), {}, true],
  [{ at: time }, { at: time }, true],
  [new Date(0), new Date(0), false],
  [new Map(), new Map(), false],
])("compares %o and %o: %s", (a, b, equal) => {
  expect(structurallyEqual(a, b)).toBe(equal);
  // The function walks only its first argument's keys, so the swapped call can differ.
  expect(structurallyEqual(b, a)).toBe(equal);
});
