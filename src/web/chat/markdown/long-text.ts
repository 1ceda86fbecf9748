import { type FenceLine, fenceAfter, linesOf } from "./streaming";

/** About how many characters a piece of a long text has: some screens full. */
const PIECE_CHARS = 16_000;
/** A text without a place to cut it is cut where a line ends. */
const LONGEST_PIECE_CHARS = 4 * PIECE_CHARS;

export interface CutText {
  /** Pieces that no longer change. */
  readonly settled: readonly string[];
  /** What is left: all of a text of common length. */
  readonly rest: string;
}

/**
 * Cuts a text that may grow into pieces that can be drawn each by itself. What has been cut is not read again, so that
 * the work per call does not grow with the text.
 */
export function createTextCutter(): (text: string) => CutText {
  let settled: readonly string[] = [];
  let settledLength = 0;
  return (text) => {
    const last = settled.at(-1) ?? "";
    if (!text.startsWith(last, settledLength - last.length)) {
      settled = [];
      settledLength = 0;
    }
    let rest = text.slice(settledLength);
    const cut: string[] = [];
    while (rest.length > 2 * PIECE_CHARS) {
      const end = endOfPiece(rest);
      if (end === null) break;
      // A slice would keep in memory all of the text that it was cut from, as it was then.
      cut.push(structuredClone(rest.slice(0, end)));
      rest = rest.slice(end);
    }
    if (cut.length > 0) settled = [...settled, ...cut];
    settledLength = text.length - rest.length;
    return { settled, rest };
  };
}

/** Where the first top-level block after a piece's length begins; null while it may still come. */
function endOfPiece(text: string): number | null {
  let fence: FenceLine | null = null;
  let afterBlank = false;
  for (const { text: line, start } of linesOf(text)) {
    if (!fence && start >= PIECE_CHARS && afterBlank && /^\S/.test(line)) return start;
    if (!fence && start >= LONGEST_PIECE_CHARS) return start;
    fence = fenceAfter(fence, line);
    afterBlank = line.trim() === "";
  }
  return null;
}
