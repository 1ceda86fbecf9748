/** What begins a list item, heading or quote. Alone under a paragraph, a dash would make that a heading. */
const BLOCK_MARK = /^\s*(?:[-+*]|\d{1,9}[.)]|#{1,6}|>)?\s*$/;
const LINK_WITHOUT_END = /!?\[([^[\]]*)\]\([^)]*$/;

/** Where a code span begins that does not end, with its marks. */
function openCode(line: string): { readonly at: number; readonly marks: string } | null {
  let open: { readonly at: number; readonly marks: string } | null = null;
  for (const { index, 0: marks } of line.matchAll(/`+/g)) {
    if (!open) open = { at: index, marks };
    else if (open.marks === marks) open = null;
  }
  return open;
}

/** Ends a pair of marks that is open at the end, or leaves it out while nothing follows it. */
function ended(line: string, at: number, marks: string): string {
  const written = line.slice(at + marks.length).trimEnd();
  return written === "" ? line.slice(0, at) : `${line.slice(0, at)}${marks}${written}${marks}`;
}

function endEmphasis(line: string): string {
  // Marks in code are none.
  const prose = line.replace(/(`+).*?\1/g, (code) => " ".repeat(code.length));
  const strong = [...prose.matchAll(/\*\*/g)];
  const last = strong.at(-1);
  if (last && strong.length % 2 === 1) return ended(line.replace(/(?<=[^*])\*$/, ""), last.index, "**");
  const [, before, mark] = /^(.*(?:^|[\s("“]))([*_])(?!\s)[^*_]*$/.exec(prose) ?? [];
  return before === undefined || mark === undefined ? line : ended(line, before.length, mark);
}

/**
 * The text as it will look once what its last line has begun is complete: while an answer arrives, its marks would
 * stand there for a moment and then turn into something else.
 */
export function endOpenMarks(text: string): string {
  const start = text.lastIndexOf("\n") + 1;
  const line = text.slice(start);
  if (BLOCK_MARK.test(line)) return text.slice(0, start);
  const code = openCode(line);
  const shown = code ? ended(line, code.at, code.marks) : endEmphasis(line.replace(LINK_WITHOUT_END, "$1"));
  return text.slice(0, start) + shown;
}
