// Texts that remember where they came from, so that what is found in a simplified text can be hidden in the original.

export interface Span {
  readonly start: number;
  readonly end: number;
}

/** A text made out of another one, with the stretch of that one behind each of its characters. */
export interface TracedText {
  readonly text: string;
  readonly spans: readonly Span[];
}

export const traced = (text: string): TracedText => ({
  text,
  spans: Array.from({ length: text.length }, (_, start) => ({ start, end: start + 1 })),
});

/** Rewrites pieces of a text, given in their order; each new character stands for its whole old piece. */
export function rewritePieces(
  source: TracedText,
  pieces: Iterable<{ readonly index: number; readonly 0: string }>,
  rewrite: (piece: string) => string,
): TracedText {
  const texts: string[] = [];
  const spans: Span[] = [];
  let copied = 0;
  const copyUpTo = (end: number) => {
    texts.push(source.text.slice(copied, end));
    while (copied < end) spans.push(source.spans[copied++] ?? NOWHERE);
  };
  for (const { 0: piece, index } of pieces) {
    copyUpTo(index);
    copied = index + piece.length;
    const rewritten = rewrite(piece);
    texts.push(rewritten);
    const span = spanOf(source, index, copied);
    for (let count = 0; count < rewritten.length; count++) spans.push(span);
  }
  copyUpTo(source.text.length);
  return { text: texts.join(""), spans };
}

const NOWHERE: Span = { start: 0, end: 0 };

/** The stretch of the original behind a part of the text. */
export const spanOf = ({ spans }: TracedText, start: number, end: number): Span => ({
  start: spans[start]?.start ?? 0,
  end: spans[end - 1]?.end ?? 0,
});

const JSON_ESCAPE = /\\(?:u[0-9a-fA-F]{4}|["\\/bfnrt])/g;
/** Made when it is first needed: that alone takes longer than most that happens while Mivo starts. */
let graphemes: Intl.Segmenter | undefined;

/** The forms in which two texts are equal when only letter case, blanks, slashes or JSON escapes differ. */
export function foldedForms(text: string): readonly TracedText[] {
  const plain = traced(text);
  const escapes = [...text.matchAll(JSON_ESCAPE)];
  if (escapes.length === 0) return [fold(plain)];
  return [fold(plain), fold(rewritePieces(plain, escapes, (written) => JSON.parse(`"${written}"`)))];
}

function fold(source: TracedText): TracedText {
  graphemes ??= new Intl.Segmenter();
  const pieces = Array.from(graphemes.segment(source.text), ({ segment, index }) => ({ 0: segment, index }));
  const letters = rewritePieces(source, pieces, foldLetter);
  const blanks = rewritePieces(letters, letters.text.matchAll(/\s+/g), () => " ");
  const slashes = rewritePieces(blanks, blanks.text.matchAll(/[\\/]+/g), () => "/");
  // The shell of Git for Windows writes C:/ as /c/.
  const drives = slashes.text.matchAll(/(?<![\p{L}\p{N}_])\/\p{L}\//gu);
  return rewritePieces(slashes, drives, (drive) => `${drive.slice(1, -1)}:/`);
}

const foldLetter = (letter: string) =>
  letter.normalize("NFC").toLowerCase().toUpperCase().toLowerCase().normalize("NFC");

/** For each position in the text, how much of the pattern's beginning ends there. Linear (Knuth, Morris, Pratt). */
export function prefixMatches(pattern: string, text: string): readonly number[] {
  const fallbacks = [0, 0];
  const extend = (matched: number, character: string | undefined): number => {
    let length = matched;
    while (length > 0 && (length === pattern.length || pattern[length] !== character))
      length = fallbacks[length] ?? 0;
    return pattern[length] === character ? length + 1 : 0;
  };
  for (let length = 1; length < pattern.length; length++) {
    fallbacks.push(extend(fallbacks[length] ?? 0, pattern[length]));
  }
  const lengths = [0];
  for (const character of text.split("")) lengths.push(extend(lengths.at(-1) ?? 0, character));
  return lengths;
}
