/*
 * These tests hold the editing and parsing of a memory file to exact text. Edits must put a note
 * in its place while everything around it keeps its bytes, and a repeated edit must change
 * nothing. The notes and their written lines below are shared by the cases.
 */
import { type MemoryNote, memoryNoteLine } from "@mivo/shared/runtime/project-memory";
import { describe, expect, it } from "vitest";
import { editMemory, parseMemory } from "./memory-file";

const at = "2026-05-04T10:00:00.000Z";
const note = (text: string, source = "person"): MemoryNote => ({ text, source, at });
const tea = memoryNoteLine(note("Tea at four"));
const map = memoryNoteLine(note("The map is in docs", "ada"));
const cake = note("Cake on Fridays");
const added = memoryNoteLine(cake);

describe("a change", () => {
  // Each row gives a name, the file before and the file after adding the same note. A section is
  // found by its heading's words, so both "# Habits" and "## Habits" match.
  it.each([
    ["makes the section", "", `## Habits\n\n${added}\n`],
    ["keeps what stands before a new section", "Hello", `Hello\n\n## Habits\n\n${added}\n`],
    [
      "goes behind the last note and what belongs to it",
      `# Habits\n${tea}\n  with milk\n\nMore.\n`,
      `# Habits\n${tea}\n  with milk\n${added}\n\nMore.\n`,
    ],
    [
      "goes behind a list of the person's own",
      "## Habits\n- Be kind\n\n## Other\n",
      `## Habits\n- Be kind\n${added}\n\n## Other\n`,
    ],
    [
      "takes no comment in code for a heading",
      "## Habits\n```sh\n# Habits\n```\n",
      `## Habits\n\`\`\`sh\n# Habits\n\`\`\`\n\n${added}\n`,
    ],
    ["keeps the ends of lines", `## Habits\r\n${tea}\r\n`, `## Habits\r\n${tea}\r\n${added}\r\n`],
    ["adds a note once", `## Habits\n${added}\n`, `## Habits\n${added}\n`],
  ])("%s", (_, before, after) => {
    expect(editMemory(Buffer.from(before), { section: "Habits", note: cake }).toString()).toBe(after);
  });

  it("leaves bytes that are no text as they are", () => {
    // 0xe9 0xff and the lone 0xc3 are not valid UTF-8, so decoding and encoding them again would
    // lose them.
    const strange = Buffer.from([0x23, 0x20, 0xe9, 0xff, 0x0a, 0xc3, 0x0a]);
    const changed = editMemory(strange, { section: "Habits", note: cake });
    expect(changed.subarray(0, strange.length)).toEqual(strange);
    // Latin-1 turns each byte into one character, which makes this a comparison byte for byte.
    expect(
      editMemory(changed, { section: "Habits", note: null, previous: added }).toString("latin1"),
    ).toContain(strange.toString("latin1"));
  });

  it("takes the place of the note that it names, or its own where that one has changed", () => {
    const before = Buffer.from(`## Habits\n${tea}\n${map}\n`);
    // Every call starts from the same two notes, so no result depends on an earlier one.
    const change = (previous: string, next: MemoryNote | null) =>
      editMemory(before, { section: "Habits", note: next, previous }).toString();
    expect(change(tea, cake)).toBe(`## Habits\n${added}\n${map}\n`);
    // The new line equals the old one, so the content comes back unchanged.
    expect(change(tea, note("Tea at four"))).toBe(before.toString());
    expect(change(tea, null)).toBe(`## Habits\n${map}\n`);
    const unknown = memoryNoteLine(note("Tea at five"));
    // No line matches the previous note, so both notes stay and the new one goes behind them.
    expect(change(unknown, cake)).toBe(`## Habits\n${tea}\n${map}\n${added}\n`);
    expect(change(unknown, null)).toBe(before.toString());
  });
});

it("tells where sections and notes stand in the text", () => {
  // This note quotes a whole other note, marker included; the marker at the end has to win.
  const quoting = memoryNoteLine(note(`See ${tea}`, "ada"));
  // The leading emoji takes four bytes but two string units, so offsets counted in bytes would
  // miss the sections. The mixed line ends test the same sums.
  const content = `\u{1f33f} First\n\n## A\r\nWords\r\n${quoting}\r\n# B\n- a list <!-- mivo:source=x at=never -->`;
  const { text, sections } = parseMemory(Buffer.from(content));
  expect(text).toBe(content);
  // Section A ends where B begins although their levels differ, and the line before A belongs to
  // neither.
  expect(sections.map(({ heading, start, end }) => [heading, text.slice(start, end)])).toEqual([
    ["A", `## A\r\nWords\r\n${quoting}\r\n`],
    ["B", "# B\n- a list <!-- mivo:source=x at=never -->"],
  ]);
  const [found] = sections.flatMap(({ notes }) => notes);
  expect(found).toMatchObject({ text: `See ${tea}`, source: "ada", raw: quoting });
  expect(text.slice(found?.start, found?.end)).toBe(quoting);
});
