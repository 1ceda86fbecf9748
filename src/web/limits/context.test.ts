import { expect, it } from "vitest";
import { untoldLimits } from "./context";

const known = { delivered: "Never push", current: "Never push", submission: null };
it.each([
  ["nothing to a coworker who knows its limits", known, null],
  ["changed limits", { ...known, current: "Never delete files" }, "Never delete files"],
  ["limits to a coworker who hears of them for the first time", { ...known, delivered: null }, "Never push"],
])("tells %s", (_, limit_context, told) => {
  expect(untoldLimits({ limit_context })).toBe(told);
});
