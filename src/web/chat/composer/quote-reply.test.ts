import { expect, it } from "vitest";
import { quoteIntoMessage } from "./quote-reply";

it.each([
  ["", "One line", "> One line\n\n"],
  ["Hi", "One line", "Hi\n\n> One line\n\n"],
  ["", "\n \n  First\n\nLast \n\n", ">   First\n> \n> Last \n\n"],
  ["Hi", " \n ", "Hi"],
])("puts into %j the quote of %j", (current, selected, text) => {
  expect(quoteIntoMessage(current, selected)).toBe(text);
});
