/*
 * Checks which stack frames `errorTree` credits to an error. Stacks are written by hand, and the
 * expected frames come from the same parser that the tree uses, so the tests compare ownership,
 * not parsing.
 */
import { expect, it } from "vitest";
import { errorTree } from "./error-tree";
import { parseStackFrames } from "./stack";

/**
 * The first line must equal name and message, or `readStack` finds no header and judges the text
 * more strictly.
 */
const withStack = <E extends Error>(error: E, ...calls: string[]): E => {
  error.stack = [`${error.name}: ${error.message}`, ...calls.map((call) => `    at ${call}`)].join("\n");
  return error;
};
const frame = (call: string) => {
  const [only] = parseStackFrames(`at ${call}`, "");
  if (only === undefined) throw new Error(`no frame: ${call}`);
  return only;
};
const rejection = { mechanism: { type: "onunhandledrejection", exception_id: 0 } };
/**
 * `source` is the link's name in the parent's record, and `parent_id` the parent's `exception_id`.
 */
const linked = (source: string, exception_id: number, parent_id: number) => ({
  mechanism: { type: "chained", source, exception_id, parent_id },
});

it("keeps the frames of a rejection, not those that its message spells out", () => {
  const spelled = "open (mivo://app/letters.js:1:1)";
  const own = "send (mivo://app/assets/main.js:3:14)";
  const tree = errorTree(withStack(new Error(`remote said:\n    at ${spelled}`), own), [rejection]);
  expect(tree.root?.frames).toEqual([frame(own)]);
  // As the crash-report client names the file.
  expect(tree.keep({ ...frame(own), filename: "mivo://app/assets/main.js" }, rejection)).toBe(true);
  // The message's lines are parsed as well, and frames found there are refused.
  expect(tree.keep(frame(spelled), rejection)).toBe(false);
});

it("ties every error of the event to its own frames", () => {
  const calls = { cause: "f (x.js:1:1)", inner: "g (x.js:2:2)", outer: "h (x.js:3:3)" };
  const cause = withStack(new TypeError("cause"), calls.cause);
  const inner = withStack(new Error("inner", { cause }), calls.inner);
  const outer = withStack(new AggregateError([new Error("first"), inner], "outer"), calls.outer);
  // Parents are found by id, not position: 2 leads to 1, then to 0, the root.
  const values = [linked("cause", 2, 1), linked("errors[1]", 1, 0), rejection];
  const { keep } = errorTree(outer, values);
  const kept = values.map((value) => Object.values(calls).filter((call) => keep(frame(call), value)));
  expect(kept).toEqual([[calls.cause], [calls.inner], [calls.outer]]);
  // Without an event error, a frame of any record counts.
  expect(keep(frame(calls.cause))).toBe(true);
});

it("reads no more than it must of hostile or endless errors", () => {
  // The record is stored before its links are followed, so the cycle ends at the same record.
  const endless = new Error("endless");
  endless.cause = endless;
  expect(errorTree(endless, [rejection]).root?.links.get("cause")?.message).toBe("endless");
  const hostile = new Proxy(new Error("x"), {
    get: () => {
      throw new Error("no");
    },
  });
  expect(errorTree(hostile, [rejection]).root).toBeUndefined();
  // 200,000 characters exceed the budget of 131,072: the record stays, its frames are not read.
  expect(
    errorTree(withStack(new Error("x".repeat(200_000)), "f (x.js:1:1)"), [rejection]).root?.frames,
  ).toEqual([]);
  expect(errorTree("a text", [rejection]).root).toBeUndefined();
});
