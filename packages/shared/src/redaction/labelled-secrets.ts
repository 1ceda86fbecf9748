import { CREDENTIAL_NAME, isPlainNumber } from "./credential-names";
import { isEnvironmentSelector } from "./credential-policy";
import { DOUBTFUL_NAME, isSecretBehind } from "./secret-looks";
import { matchEnd, quotedEnd, replaceValues } from "./value-end";

// Values that are secret because of the name before them: a setting, a JSON field, a header, a word of a log line.

const LABEL = new RegExp(
  `(?<![\\w.-])(?=[\\w.-]*${CREDENTIAL_NAME})([\\w.-]+)(\\\\*["'])?[ \\t]*([:=])[=>]*([ \\t]*)`,
  "gi",
);

const DOUBTFUL_LABEL = new RegExp(`(${DOUBTFUL_NAME})(?![\\w.-])(?:\\\\*["'])?[ \\t]*[:=][=>]*[ \\t]*`, "gi");

export const scrubLabelledSecrets = (text: string, marker: string): string =>
  replaceValues(
    scrubCertainLabels(text, marker),
    DOUBTFUL_LABEL,
    (found, start) => quotedEnd(found, start, true) ?? matchEnd(WORD, found, start),
    ({ 0: label, 1: name = "" }, value) => {
      const quote = OPENING_QUOTE.exec(value)?.[0] ?? "";
      return isSecretBehind(name, value) ? `${label}${quote}${marker}${quote}` : undefined;
    },
  );

/** Numbers, flags and the values of selectors stay. */
const scrubCertainLabels = (text: string, marker: string): string =>
  replaceValues(text, LABEL, valueEnd, ({ 0: label, 3: sign, index }, value) => {
    if (isPlain(value) || matchEnd(HIDDEN, value, 0) > 0) return undefined;
    if (matchEnd(LIST_OF_TEXTS, value, 0) > 0) return label + hideItems(value, marker);
    const quote = OPENING_QUOTE.exec(value)?.[0];
    if (quote !== undefined) return `${label}${quote}${marker}${quote}`;
    if (startsLine(text, index)) return sign === "=" ? `${label}"${marker}"` : `${label}${marker}`;
    const isSentence = sign === ":" && /^\p{L}+\.?$/u.test(value);
    return isSentence ? undefined : `${label}${marker}`;
  });

const HIDDEN = /\[redacted[^\]\n]*\]|‹secret[^›\n]*›/y;
const OPENING_QUOTE = /^\\*["']/;
/** Without lists or records in it, but for a marker. */
const LIST_OF_TEXTS = /\[\s*(?:\\+[nrt]\s*)*\\*["'][^[\]{}]*(?:\[[a-z ]+\][^[\]{}]*)*\]/y;
const ITEM_START = /[[,]\s*(?:\\+[nrt]\s*)*(?=\\*["'])/g;

const hideItems = (list: string, marker: string): string =>
  replaceValues(
    list,
    ITEM_START,
    (_, start) => quotedEnd(list, start) ?? start,
    ([before], item) => `${before}${OPENING_QUOTE.exec(item)}${marker}${OPENING_QUOTE.exec(item)}`,
  );

const isPlain = (value: string) => isPlainNumber(value) || /^(?:true|false)$/i.test(value);

/** A word ends where the text around it goes on; a backslash that escapes nothing belongs to it. */
const WORD = /[^\s"'\\,;&)}\]<>]*(?:\\+(?![\\"'nrt])[^\s"'\\,;&)}\]<>]*)*/y;
const LIST_ON_LINE = /\[[^\]\n]*\]?/y;
const SETTING = /\S+/y;
/** As a person writes it into a file, with blanks around the sign and perhaps in the value. */
const WRITTEN_SETTING = /[^\r\n]+?(?=[ \t]#|[\r\n]|$)/y;
const REST_OF_LINE = /[^\r\n]+/y;

function valueEnd(text: string, start: number, label: RegExpExecArray): number {
  if (isEnvironmentSelector(label[1] ?? "")) return start;
  // What follows something hidden may have a label of its own.
  const hiddenEnd = matchEnd(HIDDEN, text, start);
  if (hiddenEnd > start) return hiddenEnd;
  const quoted = quotedEnd(text, start, true);
  if (quoted !== undefined) return quoted;
  const listEnd = matchEnd(LIST_OF_TEXTS, text, start);
  const [, , nameQuote, sign, blank] = label;
  // In JSON only numbers, flags and whole records stand without quotes.
  if (listEnd > start || nameQuote !== undefined) return listEnd;
  if (text[start] === "[") return matchEnd(LIST_ON_LINE, text, start);

  const wordEnd = matchEnd(WORD, text, start);
  if (isPlain(text.slice(start, wordEnd)) || !startsLine(text, label.index)) return wordEnd;
  if (blank === "") return matchEnd(SETTING, text, start);
  return matchEnd(sign === ":" ? REST_OF_LINE : WRITTEN_SETTING, text, start);
}

function startsLine(text: string, index: number): boolean {
  let at = index;
  while (text[at - 1] === " " || text[at - 1] === "\t") at--;
  return at === 0 || text[at - 1] === "\n";
}
