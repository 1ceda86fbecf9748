import { normalizeSearchWord, SEARCH_WORD, type SearchTerms } from "@mivo/shared/values/search-words";

/** What a list shows of a message: two lines or so. */
const SNIPPET_LENGTH = 240;
/** What stands before the first word that was found. */
const LEAD_LENGTH = 60;
/** So many places are compared with each other. */
const MAX_PLACES = 200;

interface Snippet {
  readonly text: string;
  readonly byte_offset: number;
  readonly total_bytes: number;
  readonly next_offset: number | null;
}

/** The part of a text in which most of the terms stand close together; null where a term is missing. */
export function snippetOf(text: string, terms: SearchTerms): Snippet | null {
  const places: { readonly at: number; readonly terms: readonly string[] }[] = [];
  const missing = new Set(terms);
  let at = 0;
  for (const [index, word] of text.split(SEARCH_WORD).entries()) {
    if (index % 2 === 1) {
      const normalized = normalizeSearchWord(word);
      const begun = [...terms].filter((term) => normalized.startsWith(term));
      for (const term of begun) missing.delete(term);
      if (begun.length > 0 && places.length < MAX_PLACES) places.push({ at, terms: begun });
    }
    at += word.length;
  }
  if (missing.size > 0) return null;

  let best = { at: 0, count: 0 };
  for (const place of places) {
    const end = place.at + SNIPPET_LENGTH - LEAD_LENGTH;
    const near = places.filter((other) => other.at >= place.at && other.at < end);
    const count = new Set(near.flatMap((other) => other.terms)).size;
    if (count > best.count) best = { at: place.at, count };
  }
  const start = wordStart(text, Math.max(best.at - LEAD_LENGTH, 0), best.at);
  const end = Math.min(start + SNIPPET_LENGTH, text.length);
  const whole = isPairCut(text, end) ? end - 1 : end;
  const byte_offset = Buffer.byteLength(text.slice(0, start));
  const part = text.slice(start, whole);
  const next = byte_offset + Buffer.byteLength(part);
  return {
    text: part,
    byte_offset,
    total_bytes: Buffer.byteLength(text),
    next_offset: whole < text.length ? next : null,
  };
}

/** The first word that begins between the two places. */
function wordStart(text: string, from: number, to: number): number {
  if (from === 0) return 0;
  const space = text.slice(from, to).search(/\s/);
  return space === -1 ? to : from + space + 1;
}

const isPairCut = (text: string, at: number): boolean =>
  at > 0 && at < text.length && /[\uD800-\uDBFF]/.test(text[at - 1] ?? "");
