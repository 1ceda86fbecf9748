// How the words of a search match those of a text, for whoever finds them and whoever marks them.

/** Normalised words, which match without accents and in any case. */
export type SearchTerms = ReadonlySet<string>;

/** Splits a text into what separates words and the words, by turns. */
export const SEARCH_WORD = /([\p{L}\p{N}\p{M}]+)/u;

export const normalizeSearchWord = (word: string): string =>
  word
    .normalize("NFD")
    .replace(/\p{M}+/gu, "")
    .toLowerCase();

/** The words of a query. */
export function searchTerms(query: string): SearchTerms {
  const words = query.split(SEARCH_WORD).filter((_, index) => index % 2 === 1);
  // A mark without a letter, as emoji have it, is no word.
  return new Set(words.map(normalizeSearchWord).filter((word) => word !== ""));
}
