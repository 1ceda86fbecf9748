// Where a value inside a text ends. Written out by hand: a regular expression that walks a quoted text with escapes
// keeps a note for every character, and runs out of room on a long one.

/** Stands before what begins behind a line break or a tab that was written as an escape, and not with its letter. */
export const AFTER_ESCAPE = String.raw`(?<=\\[nrt])`;

/**
 * The end of a quoted text that began before `start`. `outerEscapes` is the number of backslashes before its opening
 * quote: 0 in plain JSON, 1 in JSON inside a JSON string, 3 one level deeper. Without a closing quote the text runs
 * to the end.
 */
export function headerEnd(text: string, start: number, quote: string, outerEscapes: number) {
  const level = 2 * (outerEscapes + 1);
  for (let at = text.indexOf(quote, start); at !== -1; at = text.indexOf(quote, at + 1)) {
    let escapes = 0;
    while (at - escapes > start && text[at - escapes - 1] === "\\") escapes++;
    if (escapes % level === outerEscapes) return { end: at + 1, closing: "\\".repeat(outerEscapes) + quote };
  }
  return { end: text.length, closing: "" };
}

const QUOTE_OR_BRACKET = /["'[\]{}]/g;
const BARE_JSON_VALUE = /[^\s,}\]]*/y;

/** The end of the JSON value at `start`, in JSON whose quotes have `outerEscapes` backslashes before them. */
export function jsonValueEnd(text: string, start: number, outerEscapes: number): number {
  const quote = text[start + outerEscapes];
  if (quote === '"' || quote === "'")
    return headerEnd(text, start + outerEscapes + 1, quote, outerEscapes).end;
  if (text[start] !== "[" && text[start] !== "{") return matchEnd(BARE_JSON_VALUE, text, start);

  let depth = 0;
  QUOTE_OR_BRACKET.lastIndex = start;
  for (let mark = QUOTE_OR_BRACKET.exec(text); mark !== null; mark = QUOTE_OR_BRACKET.exec(text)) {
    if (mark[0] === '"' || mark[0] === "'") {
      QUOTE_OR_BRACKET.lastIndex = headerEnd(text, mark.index + 1, mark[0], outerEscapes).end;
    } else {
      depth += mark[0] === "[" || mark[0] === "{" ? 1 : -1;
      if (depth === 0) return mark.index + 1;
    }
  }
  return text.length;
}

/**
 * The end of the quoted text that opens at `start`, its quotes escaped or not; undefined when none opens there. Where
 * texts stay `onLine`, one that was cut off ends with its line; one may go on between three quotes, or when its closing
 * quote ends a line too.
 */
export function quotedEnd(text: string, start: number, onLine = false): number | undefined {
  let quoteAt = start;
  while (text[quoteAt] === "\\") quoteAt++;
  const quote = text[quoteAt];
  if (quote !== '"' && (quote !== "'" || quoteAt > start)) return undefined;

  const fence = text.slice(start, quoteAt + 1).repeat(3);
  if (text.startsWith(fence, start)) {
    const fenceEnd = text.indexOf(fence, start + fence.length);
    return fenceEnd === -1 ? text.length : fenceEnd + fence.length;
  }
  const { end, closing } = headerEnd(text, quoteAt + 1, quote, quoteAt - start);
  const endsLine = closing !== "" && /^(?:[\r\n]|$)/.test(text.slice(end, end + 1));
  const lineBreak = onLine && !endsLine ? text.slice(start, end).indexOf("\n") : -1;
  return lineBreak === -1 ? end : start + lineBreak;
}

/** Where the match of a sticky pattern at `start` ends; `start` itself when it does not match. */
export function matchEnd(pattern: RegExp, text: string, start: number): number {
  pattern.lastIndex = start;
  return pattern.test(text) ? pattern.lastIndex : start;
}

/** Like `matchEnd` for a value without quotes, which does not take the quote that ends the text around it. */
export function bareEnd(pattern: RegExp, text: string, start: number): number {
  const end = matchEnd(pattern, text, start);
  const [closing, quote = ""] = /\\*(["'])$/.exec(text.slice(Math.max(start, end - 8), end)) ?? [];
  const isOwn = closing === undefined || text.slice(start, end).split(quote).length % 2 === 1;
  return isOwn ? end : end - closing.length;
}

/**
 * Rewrites every value that follows a match of `label`, a global pattern. `endOf` tells where the value ends, at its
 * start when there is none; `rewrite` gives the text in place of label and value, or undefined to leave both.
 */
export function replaceValues(
  text: string,
  label: RegExp,
  endOf: (text: string, start: number, label: RegExpExecArray) => number,
  rewrite: (label: RegExpExecArray, value: string) => string | undefined,
): string {
  let replaced = "";
  let copied = 0;
  label.lastIndex = 0;
  for (let match = label.exec(text); match !== null; match = label.exec(text)) {
    const start = label.lastIndex;
    const end = endOf(text, start, match);
    if (end === start) continue;
    const rewritten = rewrite(match, text.slice(start, end));
    if (rewritten !== undefined) {
      replaced += text.slice(copied, match.index) + rewritten;
      copied = end;
    }
    label.lastIndex = end;
  }
  return replaced + text.slice(copied);
}
