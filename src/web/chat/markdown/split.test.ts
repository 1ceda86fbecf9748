/*
 * Pins the sizes at which long code blocks and tables are cut, and that each part repeats the
 * opening line or header so it can be drawn alone.
 */
import { expect, it } from "vitest";
import { splitLongFence, splitLongTable, splitRenderParts } from "./split";

const fence = (lines: number, opening = "````ts file.ts", closing = "````") =>
  [opening, ...Array.from({ length: lines - 2 }, (_, index) => `line ${index}`), closing].join("\n");

it("cuts a code block of more than 130 lines, closed as it was opened", () => {
  const split = splitLongFence(`${fence(131)}\n\n`);
  expect(split?.parts.map((part) => part.split("\n").length)).toEqual([130, 3]);
  expect(split?.parts[1]).toBe("````ts file.ts\nline 128\n````");
  expect(split?.text.split("\n")).toHaveLength(130);
  expect(split?.language).toBe("ts");
});

it.each([
  ["130 lines", fence(130)],
  ["an indented fence", fence(200, " ````")],
  ["a shorter end", fence(200, "````", "```")],
  ["an end followed by text", fence(200, "````", "```` x")],
])("leaves whole: %s", (_, block) => {
  expect(splitLongFence(block)).toBeNull();
});

it("cuts a long table into tables with the same header", () => {
  const head = "| a |\n| - |\n";
  const table = (rows: number, row = "| 1 |\n") => head + row.repeat(rows);
  // Leaves out the two header lines and the empty string after the last line break.
  const rowsOf = (block: string) => splitLongTable(block)?.map((part) => part.split("\n").length - 3);
  expect(rowsOf(table(2))).toBeUndefined();
  expect(rowsOf(table(3))).toEqual([3]);
  expect(rowsOf(table(130))).toEqual([64, 64, 2]);
  // Each row exceeds the character limit, yet a part is closed early only once it holds a row.
  expect(rowsOf(table(3, `| ${"x".repeat(3000)} |\n`))).toEqual([1, 1, 1]);
  expect(splitLongTable(table(130))?.every((part) => part.startsWith(head))).toBe(true);
  expect(splitRenderParts(["text", table(3)])).toEqual(["text", { parts: [table(3)] }]);
});
