/**
 * All but line breaks, tabs and the joiners that make several pictures one; also letters that look like nothing, and
 * what only some programs take for a line break.
 */
const HIDDEN =
  /(?!(?<=\p{Extended_Pictographic}[\ufe0f\p{Emoji_Modifier}]?)\u200d\p{Extended_Pictographic})(?:[^\P{C}\n\t]|[\u115f\u1160\u2028\u2029\u2800\u3164\uffa0])/gu;

/** Shows characters that would be invisible, or would turn around the text after them, by their numbers. */
export const withHiddenShown = (text: string): string =>
  text.replace(HIDDEN, (character) => `\\u{${character.codePointAt(0)?.toString(16)}}`);

/** Does so in every text of a plain value. */
export function withAllHiddenShown<Value>(value: Value): Value;
export function withAllHiddenShown(value: unknown): unknown {
  if (typeof value === "string") return withHiddenShown(value.replaceAll("\r\n", "\n"));
  if (Array.isArray(value)) return value.map(withAllHiddenShown);
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, withAllHiddenShown(part)]));
}

/** The text without such characters and in one line, for a name. */
export const withoutHidden = (text: string): string => text.replace(/\s+/g, " ").replace(HIDDEN, "").trim();
