// A long text is drawn in pieces, each of them read by itself. What they have in common of the footnotes goes along with
// each piece, as a footnote that nobody refers to.

/** The footnotes stand at the end of this piece, or of another one. */
const HERE = "^\ue0f1";
const ELSEWHERE = "^\ue0f0";

const NAMED = /\[\^([^\]\s`]+)\](:?)/g;

/** The footnotes of a text, in the order in which it first refers to them. */
export function noteOrder(text: string): readonly string[] {
  const defined = new Set<string>();
  const cited = new Set<string>();
  for (const [, label = "", colon] of text.matchAll(NAMED))
    (colon ? defined : cited).add(label.toLowerCase());
  return [...cited].filter((label) => defined.has(label));
}

export const noteOrderMark = (labels: readonly string[], isHere: boolean): string =>
  `[${isHere ? HERE : ELSEWHERE}]: \`${labels.join(" ")}\``;

interface NoteOrder {
  readonly labels: readonly string[];
  readonly isHere: boolean;
}

/** What a text says of it: `find` gives the text of a footnote. */
export function readNoteOrder(find: (label: string) => string | undefined): NoteOrder | null {
  const here = find(HERE.slice(1));
  const labels = here ?? find(ELSEWHERE.slice(1));
  return labels === undefined ? null : { labels: labels.split(" "), isHere: here !== undefined };
}
