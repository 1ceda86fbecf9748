/*
 * Runs settledChanges on the text of a file after some work and the text before it, then compares
 * the parsed outcome, so the layout of the JSON plays no part.
 */
import { expect, it } from "vitest";
import { settledChanges } from "./learned";

const work = { source: "chat:new", at: "2027-01-03T16:00:00.000Z" };
/**
 * Source and time differ from those in work, so a known entry that was stamped anew would fail the
 * comparison.
 */
const known = { kind: "habit", text: "Greet by name", source: "chat:old", at: "2026-01-01T00:00:00Z" };
const listOf = (...changes: readonly unknown[]) => JSON.stringify({ changes });

it.each<[string, string | null, string | null, unknown]>([
  [
    "counts what is new as learned from the work, whatever the coworker wrote there",
    listOf({ text: "Name the price", kind: "standard", source: "the chat", at: "today" }, known),
    listOf(known),
    { changes: [{ kind: "standard", text: "Name the price", ...work }, known] },
  ],
  [
    "goes back to the list as it was where the file is none any more",
    "{",
    listOf(known),
    { changes: [known] },
  ],
  ["leaves a list with nothing new as it is", listOf(known), listOf(known), { changes: [known] }],
])("%s", (_name, text, before, expected) => {
  // A null outcome becomes text that JSON.parse throws on, so it fails the case.
  expect(JSON.parse(settledChanges(text, before, work) ?? "")).toEqual(expected);
});
