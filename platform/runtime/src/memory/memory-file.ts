import {
  type MemoryEdit,
  type MemoryNote,
  memoryNoteLine,
  type ProjectMemory,
  ProjectMemorySchema,
} from "@mivo/shared/runtime/project-memory";

// A MEMORY.md as Mivo understands it. It goes by whole lines of bytes: whatever else people have written there, in
// whatever encoding, comes out of a change as it went in.

const LINE_FEED = 0x0a;
const HEADING = /^\uFEFF? {0,3}#{1,6}[ \t]+(.*)$/s;
/** The marker at the end counts: the words of a note may hold another one. */
const NOTE = /^- (.+) <!-- mivo:source=([\w-]+) at=(\S+) -->[ \t]*$/s;
const FENCE = /^ {0,3}(`{3,}|~{3,})/;
const LIST_ITEM = /^\s*(?:[-*+]|\d+[.)])\s/;

const NoteSchema = ProjectMemorySchema.shape.sections.element.shape.notes.element;

interface Line {
  readonly bytes: Buffer;
  readonly text: string;
  /** The same without its end. */
  readonly words: string;
}

interface Section {
  readonly heading: string;
  readonly from: number;
  to: number;
  readonly notes: { readonly line: number; readonly note: MemoryNote }[];
}

const toLine = (bytes: Buffer): Line => {
  const text = bytes.toString("utf8");
  return { bytes, text, words: text.replace(/\r?\n$/, "") };
};

function linesOf(content: Buffer): readonly Line[] {
  const lines: Line[] = [];
  for (let start = 0; start < content.length; ) {
    const feed = content.indexOf(LINE_FEED, start);
    const end = feed === -1 ? content.length : feed + 1;
    lines.push(toLine(content.subarray(start, end)));
    start = end;
  }
  return lines;
}

/** The line behind a block of code that begins at `index`; `index` itself where none does. */
function behindCode(lines: readonly Line[], index: number): number {
  const fence = FENCE.exec(lines[index]?.words ?? "")?.[1];
  if (fence === undefined) return index;
  const end = new RegExp(`^ {0,3}${fence[0]}{${fence.length},}[ \\t]*$`);
  const last = lines.findIndex(({ words }, other) => other > index && end.test(words));
  return last === -1 ? index : last + 1;
}

function noteOf(words: string): MemoryNote | null {
  const [, text, source, at] = NOTE.exec(words) ?? [];
  return NoteSchema.pick({ text: true, source: true, at: true }).safeParse({ text, source, at }).data ?? null;
}

function sectionsOf(lines: readonly Line[]): readonly Section[] {
  const sections: Section[] = [];
  for (let index = 0; index < lines.length; index += 1) {
    const next = behindCode(lines, index);
    if (next > index) {
      index = next - 1;
      continue;
    }
    const words = lines[index]?.words ?? "";
    const heading = HEADING.exec(words)?.[1]?.trim();
    const current = sections.at(-1);
    if (heading) {
      if (current) current.to = index;
      sections.push({ heading, from: index, to: lines.length, notes: [] });
      continue;
    }
    const note = current ? noteOf(words) : null;
    if (note) current?.notes.push({ line: index, note });
  }
  return sections;
}

export function parseMemory(content: Buffer): ProjectMemory {
  const lines = linesOf(content);
  const starts = [0];
  for (const { text } of lines) starts.push((starts.at(-1) ?? 0) + text.length);
  const startOf = (line: number) => starts[line] ?? 0;
  return {
    text: lines.map(({ text }) => text).join(""),
    sections: sectionsOf(lines).map(({ heading, from, to, notes }) => ({
      heading,
      start: startOf(from),
      end: startOf(to),
      notes: notes.map(({ line, note }) => {
        const raw = lines[line]?.words ?? "";
        return { ...note, raw, start: startOf(line), end: startOf(line) + raw.length };
      }),
    })),
  };
}

/**
 * The file after a change. What somebody else was quicker to change is never undone: a note that no longer stands as
 * the edit knew it stays, and its new words come beside it. The same change a second time changes nothing.
 */
export function editMemory(content: Buffer, { section: heading, note, previous }: MemoryEdit): Buffer {
  const lines = linesOf(content);
  const own = sectionsOf(lines).filter((section) => section.heading === heading);
  const lineOf = (raw: string) =>
    own.flatMap(({ notes }) => notes).find(({ line }) => lines[line]?.words === raw)?.line;
  const ending = lines[0]?.text.endsWith("\r\n") ? "\r\n" : "\n";
  const written = note && memoryNoteLine(note);
  const old = previous === undefined ? undefined : lineOf(previous);
  const there = written === null ? undefined : lineOf(written);

  if (old !== undefined && old !== there) {
    const end = lines[old]?.text.slice(lines[old].words.length) ?? "";
    return joined(lines, old, 1, written === null || there !== undefined ? [] : [written + end]);
  }
  if (written === null || there !== undefined) return content;

  const section = own.at(-1);
  const after = section ? endOfNotes(lines, section) : lines.length;
  const before = lines[after - 1];
  const added = [written + ending];
  const isBlank = before === undefined || before.words.trim() === "";
  if (!section) added.unshift(`## ${heading}${ending}`, ending);
  if (!isBlank && !(section && LIST_ITEM.test(before.words)) && !isNextToNote(section, after))
    added.unshift(ending);
  // The last line of a file may lack its end.
  if (before && !before.text.endsWith("\n")) added.unshift(ending);
  return joined(lines, after, 0, added);
}

const isNextToNote = (section: Section | undefined, after: number): boolean =>
  section?.notes.some(({ line }) => line < after) === true;

/** Where the next note of a section goes: behind its last one and what people have indented below that. */
function endOfNotes(lines: readonly Line[], { from, to, notes }: Section): number {
  const last = notes.at(-1)?.line;
  const wordsOf = (index: number) => lines[index]?.words ?? "";
  if (last !== undefined) {
    let end = last + 1;
    while (end < to && /^[ \t]+\S/.test(wordsOf(end))) end += 1;
    return end;
  }
  let end = to;
  while (end > from + 1 && wordsOf(end - 1).trim() === "") end -= 1;
  return end;
}

const joined = (lines: readonly Line[], at: number, removed: number, added: readonly string[]): Buffer =>
  Buffer.concat(
    lines.map(({ bytes }) => bytes).toSpliced(at, removed, ...added.map((text) => Buffer.from(text))),
  );
