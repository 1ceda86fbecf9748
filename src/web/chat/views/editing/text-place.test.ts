import { expect, it } from "vitest";
import { drawnWords, findTextPlace } from "./text-place";

it.each([
  ["## The second chapter", "The second chapter"],
  ["- [ ] call **everybody back**", "everybody back"],
  ["| North | 131 |", "North"],
  ["> quoted", "quoted"],
  ["|---|---:|", ""],
  ["", ""],
])("finds the words in %j that the drawn text has too", (line, words) => {
  expect(drawnWords(line)).toBe(words);
});

it.each([
  [0, 0],
  [0.4, 5],
  [1, 10],
])("finds of several places the one nearest to %d", (share, offset) => {
  expect(findTextPlace("same same same", { words: "same", share })).toBe(offset);
  expect(findTextPlace("other words", { words: "same", share })).toBeNull();
});
