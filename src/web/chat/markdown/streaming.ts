export interface FenceLine {
  /** The run of backticks or tildes. */
  readonly marker: string;
  readonly info: string;
  /** Where the text of the list item begins that begins with the code block. */
  readonly indent?: number;
}

/** A line that could open or close a code block. */
export function parseFenceLine(line: string): FenceLine | null {
  const [, marker, info] = /^ {0,3}(`{3,}|~{3,})(.*)$/s.exec(line) ?? [];
  return marker === undefined || info === undefined ? null : { marker, info };
}

export function closesFence(line: string, opening: FenceLine): boolean {
  const fence = parseFenceLine(line);
  return fence !== null && fence.info.trim() === "" && fence.marker.startsWith(opening.marker);
}

const opensFence = (fence: FenceLine) => !(fence.marker.startsWith("`") && fence.info.includes("`"));

const LIST_MARKS = /^(?:[ \t]*(?:[-+*]|\d{1,9}[.)])[ \t]{1,4})+/;

/** The code block that is open after the line. */
export function fenceAfter(open: FenceLine | null, line: string): FenceLine | null {
  const indent = open?.indent ?? 0;
  // A code block ends with its list item.
  if (open && line.slice(0, indent).trim() === "") return closesFence(line.slice(indent), open) ? null : open;
  const [marks = ""] = LIST_MARKS.exec(line) ?? [];
  const fence = parseFenceLine(line.slice(marks.length));
  if (!fence || !opensFence(fence)) return null;
  return marks === "" ? fence : { ...fence, indent: marks.length };
}

export const isTableRowCandidate = (line: string): boolean => line.trim() !== "" && line.includes("|");

/** The row under a table's header. */
export function isTableDelimiterRow(line: string): boolean {
  if (!line.includes("|") || /^ {0,3}\t| {4}/.test(line.slice(0, 4))) return false;
  const cells = line.trim().replace(/^\|/, "").replace(/\|$/, "").split("|");
  return cells.every((cell) => /^:?-+:?$/.test(cell.trim()));
}

/** Whether the line could still become the row under a table's header. */
export const isPartialDelimiterRow = (line: string): boolean => /^ {0,3}[|:-][\s|:-]*$/.test(line);

interface Line {
  readonly text: string;
  readonly start: number;
}

export function* linesOf(text: string): Generator<Line> {
  for (let start = 0; start <= text.length; ) {
    const lineBreak = text.indexOf("\n", start);
    const end = lineBreak < 0 ? text.length : lineBreak;
    yield { text: text.slice(start, end), start };
    start = end + 1;
  }
}

interface StreamingTail {
  readonly shown: string;
  /** What the text is in the middle of. */
  readonly open: "code" | "table" | null;
}

/** What to show of a text that is still arriving: a code block or table only once it is complete. */
export function splitStreamingTail(text: string): StreamingTail {
  let fence: FenceLine | null = null;
  let fenceStart = 0;
  let table: Line[] = [];
  for (const line of linesOf(text)) {
    const before: FenceLine | null = fence;
    fence = fenceAfter(before, line.text);
    if (fence && fence !== before) fenceStart = line.start;
    if (before || fence) table = [];
    else if (isTableRowCandidate(line.text) || (table.length === 1 && isPartialDelimiterRow(line.text)))
      table.push(line);
    else if (line.text !== "" || line.start < text.length) table = [];
  }
  if (fence) return { shown: text.slice(0, fenceStart), open: "code" };
  const [first, second] = table;
  const last = table.at(-1);
  if (!first || !last) return { shown: text, open: null };
  if (second && isTableDelimiterRow(second.text)) return { shown: text.slice(0, first.start), open: "table" };
  const mayBecomeTable = table.length === 2 && isPartialDelimiterRow(last.text);
  return { shown: text.slice(0, (mayBecomeTable ? first : last).start), open: null };
}

/** Cuts a text where its last top-level block starts. */
export function splitStableHead(text: string): { readonly head: string; readonly tail: string } {
  let boundary = 0;
  let fence: FenceLine | null = null;
  let afterBlank = false;
  for (const line of linesOf(text)) {
    if (!fence && afterBlank && /^\S/.test(line.text)) boundary = line.start;
    fence = fenceAfter(fence, line.text);
    afterBlank = line.text.trim() === "";
  }
  return { head: text.slice(0, boundary), tail: text.slice(boundary) };
}

export interface StreamedText {
  /** The shown text from its start; only the last pieces differ from one call to the next. */
  readonly pieces: readonly string[];
  readonly open: StreamingTail["open"];
}

/** A shorter text is drawn in one piece, so that its lists and references hold together. */
const STABLE_HEAD_MIN_CHARS = 2000;

/**
 * Cuts a growing text into pieces for drawing. What has settled is neither read nor cut again, so that the work per
 * call does not grow with the text.
 */
export function createStreamSplitter(): (text: string) => StreamedText {
  let settled: readonly string[] = [];
  let settledText = "";
  return (text) => {
    if (!text.startsWith(settledText)) {
      settled = [];
      settledText = "";
    }
    const { shown, open } = splitStreamingTail(text.slice(settledText.length));
    if (settled.length === 0 && shown.length <= STABLE_HEAD_MIN_CHARS) return { pieces: [shown], open };
    const { head, tail } = splitStableHead(shown);
    const pieces = [...settled, ...(head === "" ? [] : [head]), tail];
    if (head.length > STABLE_HEAD_MIN_CHARS) {
      settled = [...settled, head];
      settledText += head;
    }
    return { pieces, open };
  };
}
