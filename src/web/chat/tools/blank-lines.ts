/** Fewer of them part what stands before from what follows; more push it out of sight. */
const BLANK_LINES = /\n(?:[^\S\n]*\n){3,}|^(?:[^\S\n]*\n){3,}/g;

interface TextWithBlankLines {
  readonly text: string;
  /** How many lines with nothing on them follow it. */
  readonly blank: number;
}

/** Takes a text apart where many lines have nothing on them. */
export function splitAtBlankLines(text: string): readonly TextWithBlankLines[] {
  const parts: TextWithBlankLines[] = [];
  let done = 0;
  for (const { index, 0: lines } of text.matchAll(BLANK_LINES)) {
    const blank = lines.split("\n").length - (index === 0 ? 1 : 2);
    parts.push({ text: text.slice(done, index), blank });
    done = index + lines.length;
  }
  return [...parts, { text: text.slice(done), blank: 0 }];
}
