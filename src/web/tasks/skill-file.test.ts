/*
 * Covers reading a skill's text and cutting a description down to its first sentence.
 */
import { expect, it } from "vitest";
import { firstSentence, parseSkillText } from "./skill-file";

it("reads what a skill is called, what it is for and its first list of steps", () => {
  // Joined with CRLF to cover such line ends too. The fenced heading must be passed over and the
  // closing `##` dropped. Blank and indented lines leave the list open, but "Notes" ends it, so
  // item 3 is no step.
  const text = [
    "---",
    "name: trip-planner",
    "description: >-",
    "  Plans a trip.",
    "  Books it, too.",
    "---",
    "```",
    "# Not the name",
    "```",
    "# Trip planner ##",
    "1. Pick dates",
    "   that suit everybody",
    "",
    "2) Book",
    "Notes",
    "3. Not a step",
  ].join("\r\n");
  expect(parseSkillText(text)).toEqual({
    name: "Trip planner",
    description: "Plans a trip. Books it, too.",
    steps: ["Pick dates", "Book"],
  });
});

// Only a `description` at the top level of a closed head counts; the other cases give null.
it.each([
  ["a quoted description", "---\ndescription: 'Ana''s day'\n---", "Ana''s day"],
  ["one that belongs to something else", "---\nmeta:\n  description: inner\n---", null],
  ["an empty one", "---\ndescription:\nname: x\n---", null],
  ["a head that never ends", "---\ndescription: text", null],
])("finds %s", (_, text, description) => expect(parseSkillText(text).description).toBe(description));

it("takes one sentence, without its full stop", () => {
  // A full stop ends a sentence only before white space or the end, so "v1.2" stays whole. A lone
  // "." leaves nothing and gives null.
  expect(["Plans v1.2 trips. And more.", "Really? Yes.", "No end", "."].map(firstSentence)).toEqual([
    "Plans v1.2 trips",
    "Really?",
    "No end",
    null,
  ]);
});
