/*
 * Pins how the unfinished last line of an arriving text is shown, and which lines must come back
 * unchanged.
 */
import { expect, it } from "vitest";
import { endOpenMarks } from "./open-marks";

it.each([
  ["code", "Run `npm te", "Run `npm te`"],
  ["code that begins", "Run `", "Run "],
  ["code after code", "`a` and `b *c", "`a` and `b *c`"],
  ["strong words", "This is **very impor", "This is **very impor**"],
  ["strong words with half of their end", "**Note*", "**Note**"],
  ["strong words before a blank", "**Very ", "**Very**"],
  ["an emphasis", "- a *small", "- a *small*"],
  ["a link's address", "See [the page](https://exam", "See the page"],
  ["an item without words", "Three things:\n-", "Three things:\n"],
  ["a heading without words", "One\n\n## ", "One\n\n"],
])("shows %s as it will be", (_, text, shown) => expect(endOpenMarks(text)).toBe(shown));

// A star before a blank and an underscore within a word open nothing, brackets without an address
// are no link, and pairs that are closed stay closed.
it.each([
  "2 * 3 and a_name",
  "* an item",
  "**Done** and `code`, *both*",
  "[a](b) and a [note]",
  "`a * b` is **all**",
  "Done.\n",
  "",
])("leaves %j as it is", (text) => expect(endOpenMarks(text)).toBe(text));
