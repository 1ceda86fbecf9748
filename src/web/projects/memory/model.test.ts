import { expect, it } from "vitest";
import { splitMemoryTopics } from "./model";

/** Tells where in the text a piece stands, as the Runtime does. */
const placeIn =
  (text: string) =>
  (piece: string, from = 0) => {
    const start = text.indexOf(piece, from);
    return { start, end: start + piece.length };
  };

it("shows together what stands under the same heading, with the words between the notes", () => {
  const [one, two, three] = ["- one <!-- -->", "- two <!-- -->", "- three <!-- -->"] as const;
  const sections = [`# A\n${one}\nbetween\n${two}\nafter\n`, "# B", `# A\nlater\n${three}`] as const;
  const text = `\u{1f33f} Hello\n\n${sections[0]}${sections[1]}\n${sections[2]}`;
  const place = placeIn(text);
  const note = (raw: string) => ({ ...place(raw), raw, text: raw, source: "person", at: "" });
  const { preface, topics } = splitMemoryTopics({
    text,
    sections: [
      { ...place(sections[0]), heading: "A", notes: [note(one), note(two)] },
      { ...place(sections[1]), heading: "B", notes: [] },
      { ...place(sections[2]), heading: "A", notes: [note(three)] },
    ],
  });
  expect(preface).toBe("\u{1f33f} Hello");
  expect(topics.map(({ heading, notes, other }) => [heading, notes.map(({ raw }) => raw), other])).toEqual([
    ["A", [one, two, three], "between\n\nafter\n\nlater"],
    ["B", [], ""],
  ]);
  expect(splitMemoryTopics({ text: "Only words", sections: [] })).toEqual({
    preface: "Only words",
    topics: [],
  });
});
