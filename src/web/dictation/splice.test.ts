import { expect, it } from "vitest";
import { spliceWithSpacing } from "./splice";

// The caret is "|", a selection stands between two of them.
it.each([
  ["|", "hello", "hello|"],
  ["Say|", "hello", "Say hello|"],
  ["Say |", "hello", "Say hello|"],
  ["(|)", "hello", "(hello|)"],
  ["Say|", ", hello", "Say, hello|"],
  ["|there", "hello", "hello| there"],
  ["one |two| three", "more", "one more| three"],
  ["One|.", "more", "One more|."],
])("puts the text at the caret: %s + %s", (field, text, expected) => {
  const [before = "", selected = "", after] = field.split("|");
  const value = field.replaceAll("|", "");
  const end = after === undefined ? before.length : before.length + selected.length;
  const spliced = spliceWithSpacing(value, before.length, end, text);
  expect(`${spliced.value.slice(0, spliced.caret)}|${spliced.value.slice(spliced.caret)}`).toBe(expected);
});
