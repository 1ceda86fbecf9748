import { isEnvironmentSelector } from "./credential-policy";
import { applyRedactionRules } from "./report-redact";
import { jsonValueEnd, matchEnd, quotedEnd, replaceValues } from "./value-end";

const TABLE_HEADER = /[ \t]*\[(\[?)([^\]\n]*)\]/y;
const ASSIGNMENT = /([^\n=#[]*)=[ \t]*/y;
const REST_OF_LINE = /[^\n]*\n?/y;

/** Hides the values of environment variables in a TOML text, wherever it sets them, also in one with mistakes. */
export function redactConfigEnv(text: string): string {
  let redacted = "";
  let isEnvTable = false;
  let at = 0;
  while (at < text.length) {
    const header = matchAt(TABLE_HEADER, text, at);
    if (header !== null) isEnvTable = header[1] === "" && partsOf(header[2]).at(-1) === "env";
    const [prefix = "", key] = matchAt(ASSIGNMENT, text, at) ?? [];
    const parts = partsOf(key);
    const start = at + prefix.length;
    if (prefix !== "" && (isEnvTable || parts.slice(0, -1).includes("env"))) {
      at = quotedEnd(text, start, true) ?? matchEnd(BARE, text, start);
      redacted += redactEnvAssignment(prefix + text.slice(start, at), prefix);
    } else if (parts.at(-1) === "env") {
      at = jsonValueEnd(text, start, 0);
      redacted += prefix + redactInlineTable(text.slice(start, at));
    } else {
      // No line inside a long text is a table or a setting.
      at = longTextEnd(text, start);
      redacted += prefix + text.slice(start, at);
    }
    const lineEnd = matchEnd(REST_OF_LINE, text, at);
    redacted += text.slice(at, lineEnd);
    at = lineEnd;
  }
  return redacted;
}

function matchAt(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at;
  return pattern.exec(text);
}

/** The parts of a dotted key. */
const partsOf = (key = ""): readonly string[] => key.replace(/[\s"']/g, "").split(".");

const BARE = /[^\s#](?:[^\n#]*[^\s#])?/y;

function longTextEnd(text: string, start: number): number {
  const fence = /^(?:"""|''')/.exec(text.slice(start, start + 3))?.[0];
  const end = fence === undefined ? -1 : text.indexOf(fence, start + 3);
  return end === -1 ? start : end + 3;
}

const INLINE_KEY = /(?<![\w"'.-])[\w"'.-]+[ \t]*=[ \t]*/g;
const INLINE_BARE = /[^\s,}]+/y;

const redactInlineTable = (table: string): string =>
  replaceValues(
    table,
    INLINE_KEY,
    (_, start) => quotedEnd(table, start, true) ?? matchEnd(INLINE_BARE, table, start),
    ([prefix], value) => redactEnvAssignment(prefix + value, prefix),
  );

/** `prefix` is what stands before the value: the name, which may be dotted and quoted, and the equals sign. */
export function redactEnvAssignment(assignment: string, prefix: string): string {
  if (assignment === prefix) return assignment;
  const name = prefix.slice(0, prefix.lastIndexOf("=")).replace(/[\s"']/g, "");
  return isEnvironmentSelector(name) ? applyRedactionRules(assignment, false) : `${prefix}"[redacted]"`;
}
