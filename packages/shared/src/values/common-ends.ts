/** Of two texts or lists: how much is the same at their beginnings, and how much behind that at their ends. */
export function commonEnds<Part extends { readonly length: number; at(index: number): unknown }>(
  one: Part,
  other: Part,
): { readonly start: number; readonly end: number } {
  const shorter = Math.min(one.length, other.length);
  let start = 0;
  while (start < shorter && one.at(start) === other.at(start)) start += 1;
  let end = 0;
  while (end < shorter - start && one.at(-1 - end) === other.at(-1 - end)) end += 1;
  return { start, end };
}
