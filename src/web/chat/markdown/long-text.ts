import { noteOrder, noteOrderMark } from "./note-order";
import { type FenceLine, fenceAfter, linesOf } from "./streaming";

/** About how many characters a piece of a long text has: a screen full, which is read and drawn within a frame or two. */
const PIECE_CHARS = 4_000;
/** Longer ones are held up by what cannot be cut, such as a code block. */
export const LONG_PIECE_CHARS = 2 * PIECE_CHARS;
/** A text without room between its blocks is cut where a line begins. */
const DENSE_PIECE_CHARS = 1.5 * PIECE_CHARS;
/** Cutting more at once would hold up the page. */
const MOST_PIECES_AT_ONCE = 64;

interface CutText {
  /** Pieces that no longer change. */
  readonly settled: readonly string[];
  /** What is left: all of a text of common length. */
  readonly rest: string;
  /** There is more to cut, with the next call. */
  readonly unfinished: boolean;
}

/**
 * Cuts a text that may grow into pieces that can be drawn each by itself. What has been cut is not read again, so that
 * the work per call does not grow with the text.
 */
export function createTextCutter(): (text: string, isComplete: boolean) => CutText {
  let settled: readonly string[] = [];
  let settledLength = 0;
  return (text, isComplete) => {
    const last = settled.at(-1) ?? "";
    if (!text.startsWith(last, settledLength - last.length)) {
      settled = [];
      settledLength = 0;
    }
    let rest = text.slice(settledLength);
    const cut: string[] = [];
    // What comes of a long text that is complete is cut on, so that no piece takes much longer than the others.
    const longest = () =>
      isComplete && settledLength + cut.length > 0 ? DENSE_PIECE_CHARS : LONG_PIECE_CHARS;
    while (rest.length > longest() && cut.length < MOST_PIECES_AT_ONCE) {
      const end = endOfPiece(rest, isComplete);
      if (end === null) break;
      // A slice would keep in memory all of the text that it was cut from, as it was then.
      cut.push(structuredClone(rest.slice(0, end)));
      rest = rest.slice(end);
    }
    if (cut.length > 0) settled = [...settled, ...cut];
    settledLength = text.length - rest.length;
    return { settled, rest, unfinished: cut.length === MOST_PIECES_AT_ONCE && rest.length > longest() };
  };
}

/** What needs no empty line before it; any other line goes on with the paragraph. */
const BEGINS_BLOCK = /^(?:[-+*]|\d{1,9}[.)]|#{1,6})[ \t]|^(?:```|~~~)/;

/** Where the next piece begins; null while that may still come. A block that is long itself gets a piece of its own. */
function endOfPiece(text: string, isComplete: boolean): number | null {
  let fence: FenceLine | null = null;
  let afterBlank = false;
  let block = 0;
  for (const { text: line, start } of linesOf(text)) {
    const isOutermost = !fence && /^\S/.test(line);
    if (isOutermost && afterBlank) {
      if (start >= PIECE_CHARS) return block > 0 && start - block > PIECE_CHARS ? block : start;
      block = start;
    }
    if (isOutermost && start >= DENSE_PIECE_CHARS && BEGINS_BLOCK.test(line)) return start;
    fence = fenceAfter(fence, line);
    afterBlank = line.trim() === "";
  }
  return isComplete && block > 0 && text.length - block > PIECE_CHARS ? block : null;
}

/** A link's target, or a footnote, that stands apart: the text may name it anywhere. */
export interface Definition {
  readonly label: string;
  readonly text: string;
  /** The last footnote of the text: all of them are drawn where it stands. */
  readonly endsNotes?: boolean;
}

const DEFINITION = /^ {0,3}\[([^\]\n]+)\]:.*$/gm;

/** All of a text; the footnotes in the order in which it refers to them. */
export function definitionsIn(text: string): readonly Definition[] {
  const all = Array.from(text.matchAll(DEFINITION), ([definition, label = ""]) => ({
    label,
    text: definition,
  }));
  const order = noteOrder(text);
  const placeOf = ({ label }: Definition) => order.indexOf(label.slice(1).toLowerCase());
  const notes = all
    .filter((definition) => isNote(definition) && placeOf(definition) !== -1)
    .map((note, index, { length }) => (index === length - 1 ? { ...note, endsNotes: true } : note));
  return [
    ...all.filter((definition) => !isNote(definition)),
    ...notes.toSorted((a, b) => placeOf(a) - placeOf(b)),
  ];
}

/** In which of its pieces a text has the footnote `fn-<n>`, or first refers to it: `fnref-<n>`. */
export function pieceOfNote(
  note: string,
  pieces: readonly string[],
  definitions: readonly Definition[],
): number {
  const notes = definitions.filter(isNote);
  const last = notes.find(({ endsNotes }) => endsNotes);
  if (note.startsWith("fn-")) return pieces.findIndex((piece) => last && piece.includes(last.text));
  const label = asLabel(notes[Number(note.slice("fnref-".length)) - 1]?.label ?? "");
  return pieces.findIndex((piece) => asLabel(piece).replaceAll(`[${label}]:`, "").includes(`[${label}]`));
}

const isNote = ({ label }: Definition): boolean => label.startsWith("^");

/** Labels are the same whatever their case and the spaces within. */
const asLabel = (text: string): string => text.replace(/\s+/g, " ").toLowerCase();

/** A piece of a text with what it names and other pieces define. */
export function withDefinitions(piece: string, definitions: readonly Definition[]): string {
  if (definitions.length === 0) return piece;
  const named = asLabel(piece);
  const isNamed = ({ label }: Definition) => named.includes(`[${asLabel(label)}]`);
  const notes = definitions.filter(isNote);
  // All of them count, so that they have the same numbers everywhere.
  const hasNotes = notes.some(isNamed);
  const missing = definitions.filter(
    (definition) => (isNote(definition) ? hasNotes : isNamed(definition)) && !piece.includes(definition.text),
  );
  const added = missing.map(({ text }) => text);
  if (hasNotes) {
    const labels = notes.map(({ label }) => label.slice(1).toLowerCase());
    const isHere = notes.some(({ endsNotes, text }) => endsNotes && piece.includes(text));
    added.push(noteOrderMark(labels, isHere));
  }
  return added.length === 0 ? piece : `${piece}\n\n${added.join("\n")}\n`;
}
