import { escapePattern } from "./credential-policy";
import { redactText } from "./report-redact";
import { foldedForms, prefixMatches, rewritePieces, spanOf, type TracedText, traced } from "./traced-text";

// The message of a refusal often repeats what the call sent: a folder, a piece of a prompt, in other letter case, with
// other slashes, escaped, or half hidden by an earlier scrub. Only what is surely none of that may be reported.

/** What the masking reads of a refusal. */
export interface Refusal {
  readonly message: string;
  readonly details?: Readonly<Record<string, unknown>> | undefined;
}
type Arguments = Readonly<Record<string, unknown>>;

const MESSAGE_LIMIT = 500;
/** The longest message that is looked through for altered values, and the most text of values. */
const SCAN_LIMIT = 4 * MESSAGE_LIMIT;
const MIN_VALUE_LENGTH = 3;

/** Arguments and details whose values are words of the product. */
const PRODUCT_ARGUMENTS = ["harness", "model", "mode", "isolation", "deliver"];
const PRODUCT_DETAILS = ["harness"];

/** A path, past the blanks in the names of its folders. */
const PATH =
  /(?:\b[a-z]:[\\/]|\\\\|(?<![\p{L}\p{M}\p{N}_.~>-])\/(?=[^\s"'`]))[^\s"'`]*(?: [^\s"'`\\/]+[\\/][^\s"'`]*)*/giu;
const VALUE = "<value>";
const PLACEHOLDER = /<(?:value|path)>/g;

/**
 * The message with the values of the call, as they were sent, and all paths masked. `pathAt` is where it was cut, when
 * it was to end before its first path.
 */
export function refusalBaseline(refusal: Refusal, args: Arguments, stopAtPath = false) {
  const { baseline, values, pathAt } = maskedMessage(refusal, args, stopAtPath);
  return { baseline: baseline.text, values, pathAt };
}

function maskedMessage({ message, details = {} }: Refusal, args: Arguments, stopAtPath: boolean) {
  const values = [...textsIn(args, PRODUCT_ARGUMENTS), ...textsIn(details, PRODUCT_DETAILS)]
    .filter((value) => value.length >= MIN_VALUE_LENGTH)
    .sort((a, b) => b.length - a.length);
  const pathAt = stopAtPath ? cutAt(message, values) : undefined;

  let baseline = traced(message.slice(0, pathAt));
  // A whole prompt would make a pattern that no engine takes.
  for (const value of values)
    if (value.length <= message.length) baseline = mask(baseline, escapePattern(value), "g", VALUE);
  baseline = mask(baseline, PATH.source, PATH.flags, "<path>");
  const { text, spans } = baseline;
  return {
    baseline: { text: text.slice(0, MESSAGE_LIMIT), spans: spans.slice(0, MESSAGE_LIMIT) },
    values,
    pathAt,
  };
}

/** Replaces what the pattern finds outside of placeholders. */
function mask(source: TracedText, pattern: string, flags: string, placeholder: string): TracedText {
  const found = source.text.matchAll(new RegExp(`${PLACEHOLDER.source}|${pattern}`, flags));
  return rewritePieces(source, found, (piece) => (isPlaceholder(piece) ? piece : placeholder));
}

const isPlaceholder = (piece: string) => piece === VALUE || piece === "<path>";

function textsIn(value: unknown, skippedKeys: readonly string[] = []): readonly string[] {
  if (typeof value === "string") return [value];
  if (typeof value !== "object" || value === null) return [];
  return Object.entries(value).flatMap(([key, inner]) => (skippedKeys.includes(key) ? [] : textsIn(inner)));
}

/** Where the first path begins, or a value that reaches into it. */
function cutAt(message: string, values: readonly string[]): number | undefined {
  const path = message.search(PATH);
  if (path === -1) return undefined;
  return values.reduce((cut, value) => {
    const start = message.lastIndexOf(value, cut);
    return start !== -1 && start + value.length > cut ? start : cut;
  }, path);
}

/**
 * The message as a report may carry it. Beyond the baseline, values are found however they were rewritten; when that
 * cannot be told for sure, nothing of the message stays.
 */
export function scrubbedRefusalMessage(refusal: Refusal, args: Arguments, stopAtPath = false): string {
  const { baseline, values } = maskedMessage(refusal, args, stopAtPath);
  const { text } = baseline;
  if (values.length === 0 || isFullyMasked(text)) return text;

  const fallback = text.length >= VALUE.length ? VALUE : "";
  const pieceLength = Math.min(SCAN_LIMIT, 2 * text.length);
  const isCut = (value: string) => value.length > pieceLength;
  const pieces = values.flatMap((value) =>
    isCut(value) ? [value.slice(0, pieceLength), value.slice(-pieceLength)] : [value],
  );
  const piecesLength = pieces.reduce((length, piece) => length + piece.length, 0);
  if (refusal.message.length > SCAN_LIMIT || piecesLength > SCAN_LIMIT) return fallback;

  const candidates = new Set(pieces.flatMap(searchedForms));
  const inMessage = findEchoes(refusal.message, candidates);
  // A character that stands for more than one is a placeholder's.
  const isEcho = baseline.spans.map(({ start, end }) => end - start === 1 && inMessage[start] === true);
  let scrubbed = hideEchoes(text, isEcho);
  for (let previous = text; scrubbed !== previous; ) {
    previous = scrubbed;
    scrubbed = hideEchoes(previous, findEchoes(previous, candidates));
  }
  const isDoubtful =
    values.some(isCut) || redactText(text, "") !== text || redactText(scrubbed, "") !== scrubbed;
  return scrubbed !== text && isDoubtful ? fallback : scrubbed;
}

/** Whether only placeholders are left, the last of them perhaps cut off. */
function isFullyMasked(text: string): boolean {
  const rest = text.replace(PLACEHOLDER, "").replace(/\s/g, "");
  return (
    rest === "" || (text.length === MESSAGE_LIMIT && [VALUE, "<path>"].some((mark) => mark.startsWith(rest)))
  );
}

/** What a value may have become on its way into a message. */
const searchedForms = (piece: string): readonly string[] =>
  [piece, redactText(piece, ""), redactText(piece.replaceAll("\\", "/"), "")]
    .flatMap(foldedForms)
    .map(({ text }) => text.trim())
    .filter(isTelling);

/** What stands for the rest of a value: the mark of an earlier scrub, or the dots of a shortened text. */
const REST_MARK = /\[(?:email|redacted(?: private key)?)\]|…|\.{3}/g;

/** Which characters of a text repeat one of the values, or a part of one beside what stands for its rest. */
function findEchoes(text: string, candidates: ReadonlySet<string>): readonly boolean[] {
  const isEcho = new Array<boolean>(text.length).fill(false);
  for (const form of foldedForms(text)) {
    const add = (start: number, end: number) => {
      const span = spanOf(form, start, end);
      isEcho.fill(true, span.start, span.end);
    };
    const marks = [...form.text.matchAll(REST_MARK)];
    const reversed = reverse(form.text);
    for (const candidate of candidates) {
      if (marks.length === 0 && !form.text.includes(candidate)) continue;
      const beginnings = prefixMatches(candidate, form.text);
      for (const [end, length] of beginnings.entries()) {
        if (length === candidate.length) add(end - length, end);
      }
      if (marks.length === 0) continue;
      const endings = prefixMatches(reverse(candidate), reversed);
      for (const { 0: mark, index } of marks) {
        const afterMark = index + mark.length;
        const before = beginnings[index] ?? 0;
        const after = endings[form.text.length - afterMark] ?? 0;
        if (isTelling(candidate.slice(0, before))) add(index - before, index);
        if (isTelling(candidate.slice(candidate.length - after))) add(afterMark, afterMark + after);
      }
    }
  }
  return isEcho;
}

const isTelling = (piece: string) => piece.trim().length >= MIN_VALUE_LENGTH;
const reverse = (text: string) => text.split("").reverse().join("");

/** Replaces long echoes by a placeholder and drops those that are shorter than one. */
function hideEchoes(text: string, isEcho: readonly boolean[]): string {
  const visible = [...isEcho];
  for (const { 0: placeholder, index } of text.matchAll(PLACEHOLDER)) {
    visible.fill(false, index, index + placeholder.length);
  }
  const marks = visible.map((echo) => (echo ? "1" : "0")).join("");
  let hidden = "";
  let copied = 0;
  for (const { 0: run, index } of marks.matchAll(/1+/g)) {
    hidden += text.slice(copied, index) + (run.length >= VALUE.length ? VALUE : "");
    copied = index + run.length;
  }
  return hidden + text.slice(copied);
}
