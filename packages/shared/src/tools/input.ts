// A tool input is the JSON text of an object, but often only its beginning: long inputs are cut and end with
// "…". JSON.parse refuses those, so this reader gives what was written up to the cut and never fails.

export type ToolInputValue =
  | { readonly kind: "text"; readonly text: string }
  /** Only the texts of a JSON list; its source too, where it holds anything else. */
  | { readonly kind: "list"; readonly items: readonly string[]; readonly source?: string }
  /** The source of any other value. */
  | { readonly kind: "other"; readonly text: string };

export interface ToolInputFields {
  /** In the order of the input; a repeated name stands twice. */
  readonly fields: readonly (readonly [name: string, value: ToolInputValue])[];
  /** Whether reading ended before the object did; the last value may then be only a beginning. */
  readonly cut: boolean;
}

interface JsonCursor {
  readonly source: string;
  index: number;
}

/** What a reader found; not closed when the text ended, or became unreadable, before the value did. */
interface Read<T> {
  readonly value: T;
  readonly closed: boolean;
}

export function readToolInputFields(input: string): ToolInputFields {
  const cursor: JsonCursor = { source: input.trim().replace(/…$/, ""), index: 0 };
  const fields: [string, ToolInputValue][] = [];
  if (peek(cursor) !== "{") return { fields, cut: false };
  cursor.index += 1;
  for (;;) {
    skipSpace(cursor);
    if (peek(cursor) === "}") return { fields, cut: false };
    if (peek(cursor) === ",") {
      cursor.index += 1;
      continue;
    }
    if (peek(cursor) !== '"') return { fields, cut: true };
    const name = readJsonString(cursor);
    skipSpace(cursor);
    if (!name.closed || peek(cursor) !== ":") return { fields, cut: true };
    cursor.index += 1;
    skipSpace(cursor);
    if (peek(cursor) === "") return { fields, cut: true };
    const { value, closed } = readJsonValue(cursor);
    fields.push([name.value, value]);
    if (!closed) return { fields, cut: true };
  }
}

function readJsonValue(cursor: JsonCursor): Read<ToolInputValue> {
  const start = cursor.index;
  switch (peek(cursor)) {
    case '"': {
      const { value, closed } = readJsonString(cursor);
      return { value: { kind: "text", text: value }, closed };
    }
    case "[": {
      const { value, closed } = readJsonList(cursor);
      const source = value.isPlain ? {} : { source: cursor.source.slice(start, cursor.index) };
      return { value: { kind: "list", items: value.items, ...source }, closed };
    }
    case "{": {
      const closed = skipJsonNested(cursor);
      return { value: { kind: "other", text: cursor.source.slice(start, cursor.index) }, closed };
    }
    default: {
      skipBareValue(cursor);
      // A number at the very end may lack digits.
      const closed = cursor.index < cursor.source.length;
      return { value: { kind: "other", text: cursor.source.slice(start, cursor.index) }, closed };
    }
  }
}

const JSON_ESCAPES: ReadonlyMap<string, string> = new Map([
  ['"', '"'],
  ["\\", "\\"],
  ["/", "/"],
  ["b", "\b"],
  ["f", "\f"],
  ["n", "\n"],
  ["r", "\r"],
  ["t", "\t"],
]);

function readJsonString(cursor: JsonCursor): Read<string> {
  const { source } = cursor;
  let value = "";
  let index = cursor.index + 1;
  let copied = index;
  while (index < source.length && source[index] !== '"') {
    if (source[index] !== "\\") {
      index += 1;
      continue;
    }
    value += source.slice(copied, index);
    const letter = source.charAt(index + 1);
    const escaped = letter === "u" ? codeUnit(source.slice(index + 2, index + 6)) : JSON_ESCAPES.get(letter);
    if (escaped === undefined) {
      cursor.index = source.length;
      return { value, closed: false };
    }
    value += escaped;
    index += letter === "u" ? 6 : 2;
    copied = index;
  }
  cursor.index = Math.min(index + 1, source.length);
  return { value: value + source.slice(copied, index), closed: index < source.length };
}

function codeUnit(digits: string): string | undefined {
  return /^[0-9a-f]{4}$/i.test(digits) ? String.fromCharCode(Number.parseInt(digits, 16)) : undefined;
}

function readJsonList(
  cursor: JsonCursor,
): Read<{ readonly items: readonly string[]; readonly isPlain: boolean }> {
  const items: string[] = [];
  let isPlain = true;
  const end = (closed: boolean) => ({ value: { items, isPlain }, closed });
  cursor.index += 1;
  for (;;) {
    skipSpace(cursor);
    switch (peek(cursor)) {
      case "":
      case "}":
        return end(false);
      case "]":
        cursor.index += 1;
        return end(true);
      case ",":
        cursor.index += 1;
        break;
      case '"': {
        const { value, closed } = readJsonString(cursor);
        items.push(value);
        if (!closed) return end(false);
        break;
      }
      case "{":
      case "[":
        isPlain = false;
        if (!skipJsonNested(cursor)) return end(false);
        break;
      default:
        isPlain = false;
        skipBareValue(cursor);
    }
  }
}

/** Steps over an object or a list with all that it holds; says whether it ended. */
function skipJsonNested(cursor: JsonCursor): boolean {
  let depth = 0;
  while (cursor.index < cursor.source.length) {
    const character = peek(cursor);
    if (character === '"') {
      if (!readJsonString(cursor).closed) return false;
      continue;
    }
    cursor.index += 1;
    if (character === "{" || character === "[") depth += 1;
    if (character === "}" || character === "]") depth -= 1;
    if (depth === 0) return true;
  }
  return false;
}

function skipBareValue(cursor: JsonCursor): void {
  while (cursor.index < cursor.source.length && !/[,}\]\s]/.test(peek(cursor))) cursor.index += 1;
}

function skipSpace(cursor: JsonCursor): void {
  while (/\s/.test(peek(cursor))) cursor.index += 1;
}

/** The character at the cursor; empty at the end. */
function peek(cursor: JsonCursor): string {
  return cursor.source.charAt(cursor.index);
}
