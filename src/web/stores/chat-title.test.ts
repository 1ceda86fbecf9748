import { expect, it } from "vitest";
import { shownChatTitle } from "./chat-title";

it.each([
  ["Look at **every** page", "Look at every page"],
  ["# Plan for `notes.txt`", "Plan for notes.txt"],
  ["Cut in the **middle of", "Cut in the middle of"],
  ["2 * 3 * 4 in my_long_name", "2 * 3 * 4 in my_long_name"],
  ["**", "**"],
  ["a".repeat(120), `${"a".repeat(120)}…`],
])("shows the title %j as %j", (title, shown) => expect(shownChatTitle(title)).toBe(shown));
