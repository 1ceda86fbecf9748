import { expect, it } from "vitest";
import { selectionIn } from "./selection";

/** The selection stands between the bars. */
function read(marked: string) {
  const [front = "", selected, behind] = marked.split("|");
  const start = front.length;
  return behind === undefined
    ? { text: front + (selected ?? ""), start, end: start }
    : { text: front + selected + behind, start, end: start + (selected ?? "").length };
}

it.each([
  ["words come in front", "and m|ore", "hello\n\nand m|ore"],
  ["words in front go", "hello\n\nand m|ore", "and m|ore"],
  ["words come behind", "He|y.", "He|y.\n\nAnd more."],
  ["words come where the person writes", "Hello |", "Hello world|"],
  ["another name stands in front", "@Fay say h|ello", "@May say h|ello"],
  ["something is selected", "say |hello| now", "Please say |hello| now"],
  ["what is selected is replaced", "say |hello| now", "say goodbye| now"],
  ["all is another text", "He|y", "Good morning|"],
])("keeps the person at their words where %s", (_, before, after) => {
  const { text, start, end } = read(after);
  expect(selectionIn(text, read(before))).toEqual({ start, end });
});
