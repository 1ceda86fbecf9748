/*
 * Runs fileChange on four hand-made steps and compares the signed lines it yields: an edit, a
 * whole-file write, a change read out of the step's result, and a result that tells of no change.
 */
import { expect, it } from "vitest";
import { fileChange } from "./file-change";
import type { StepRecord } from "./model/model";

it.each([
  [
    "without the lines around it",
    "Edit",
    { file_path: "/a", old_string: "one\ntwo\nthree", new_string: "one\n2\nthree" },
    "ok",
    ["-two", "+2"],
  ],
  ["of a file that is all new", "Write", { file_path: "/a", content: "one\ntwo\n" }, "ok", ["+one", "+two"]],
  ["as the Runtime tells it", "Patch", { file_paths: ["/a", "/b"] }, "- one\n+ 1", ["-one", "+1"]],
  ["not at all where nobody says", "Patch", { file_paths: ["/a", "/b"] }, "Both were changed", undefined],
])("shows what a step changed %s", (_, tool, input, result, lines) => {
  const change = fileChange({ tool, input: JSON.stringify(input), result } as StepRecord);
  // A null change becomes undefined here, which is what the last row expects.
  const shown = change?.type === "diff" ? change.lines.map(({ sign, text }) => sign + text) : undefined;
  expect(shown).toEqual(lines);
});
