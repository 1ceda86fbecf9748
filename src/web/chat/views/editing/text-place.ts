/** A place in a text, by words that stand there, so that it is found again in another form of the text. */
export interface TextPlace {
  readonly words: string;
  /** How much of the text comes before. The same words may stand at several places. */
  readonly share: number;
}

const LONGEST = 40;

/** Where the words begin that are nearest to where they stood; null where they are gone. */
export function findTextPlace(text: string, { words, share }: TextPlace): number | null {
  const wanted = Math.round(share * text.length);
  const before = text.lastIndexOf(words, wanted);
  const after = text.indexOf(words, wanted);
  if (words === "" || (before === -1 && after === -1)) return null;
  return before === -1 || (after !== -1 && after - wanted < wanted - before) ? after : before;
}

/** The longest words of a line of markdown that stand in the drawn text as they are. */
export function drawnWords(line: string): string {
  const runs = line.split(/[*_`~|[\]()<>\\&]+|^[\s#>+-]+|^\s*\d+[.)]\s/).map((run) => run.trim());
  const words = runs.filter((run) => /[\p{L}\p{N}]/u.test(run));
  return words.reduce((longest, run) => (run.length > longest.length ? run : longest), "").slice(0, LONGEST);
}

/** What a scrolled document shows at its top; null at its beginning. */
export function placeInDocument(box: HTMLElement): TextPlace | null {
  const { scrollTop, scrollHeight } = box;
  if (scrollTop === 0) return null;
  const { left, top, width, height } = box.getBoundingClientRect();
  // Between two blocks there is no text.
  for (let y = top + 4; y < top + height; y += 8) {
    const node = document.caretPositionFromPoint(left + width / 8, y)?.offsetNode;
    const words = node?.nodeType === Node.TEXT_NODE ? node.textContent?.trim().slice(0, LONGEST) : "";
    if (words && box.contains(node ?? null)) return { words, share: scrollTop / scrollHeight };
  }
  return null;
}

/** Scrolls a document to where the words stand, unless the person has begun to read it. */
export function showPlace(box: HTMLElement, place: TextPlace): void {
  const offset = findTextPlace(box.textContent ?? "", place);
  if (offset === null || box.scrollTop > 0) return;
  const texts = document.createTreeWalker(box, NodeFilter.SHOW_TEXT);
  let left = offset;
  while (texts.nextNode() && left >= (texts.currentNode as Text).length)
    left -= (texts.currentNode as Text).length;
  // The browser only guesses how high the blocks are that were never in view; this goes by what they turn out to be.
  texts.currentNode.parentElement?.scrollIntoView({ block: "start" });
}
