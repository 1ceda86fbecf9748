import { expect, it } from "vitest";
import { fromText, toText } from "./values";

it("brings every kind of value across as a structured clone would", () => {
  const value = {
    missing: undefined,
    list: [1, undefined, null, "a"],
    numbers: [Number.NaN, Number.POSITIVE_INFINITY, -0, 12n],
    date: new Date(5),
    map: new Map<unknown, unknown>([["a", new Set([1])]]),
    samples: new Float32Array([0.5, -1]),
    part: new Uint8Array([1, 2, 3, 4]).subarray(1, 3),
    buffer: new Uint8Array(40_000).fill(7).buffer,
    error: new TypeError("no"),
    // What looks like the mark of a special value is still the page's own data.
    $mivo: ["date", 1],
  };
  const error = expect.objectContaining({ name: "TypeError", message: "no" });
  expect(fromText(toText(value))).toEqual({ ...value, error });
});

it("refuses what no clone can hold", () => {
  expect(() => toText({ call: () => {} })).toThrow("function");
});
