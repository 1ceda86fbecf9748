import { isEnvironmentSelector } from "./credential-policy";
import { applyRedactionRules } from "./report-redact";
import { jsonValueEnd, matchEnd, quotedEnd, replaceValues } from "./value-end";

const TABLE_HEADER = /[ \t]*\[(\[?)([^\]\n]*)\]/y;
const ASSIGNMENT = /([^\n=#[]*)=[ \t]*/y;
const REST_OF_LINE = /[^\n]*\n?/y;

/** Hides the values of environment variables in a TOML text, wherever it sets them. */
export function redactConfigEnv(text: string): string {
  let redacted = "";
  let isEnvTable = false;
  let at = 0;
  while (at < text.length) {
    const header = matchAt(TABLE_HEADER, text, at);
    const assignment = matchAt(ASSIGNMENT, text, at);
    if (header !== null) isEnvTable = header[1] === "" && partsOf(header[2]).at(-1) === "env";
    if (assignment !== null) {
      // The whole value, so that no line inside a long text is taken for a setting or a table.
      const end = valueEnd(text, at + assignment[0].length);
      const setting = text.slice(at, end);
      const parts = partsOf(assignment[1]);
      const isVariable = isEnvTable || parts.slice(0, -1).includes("env");
      if (isVariable) redacted += redactEnvAssignment(setting, assignment[0]);
      else redacted += parts.at(-1) === "env" ? redactInlineTable(setting, assignment[0]) : setting;
      at = end;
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

const valueEnd = (text: string, start: number): number =>
  text[start] === "{"
    ? jsonValueEnd(text, start, 0)
    : (quotedEnd(text, start, true) ?? matchEnd(BARE, text, start));

const INLINE_KEY = /(?<![\w"'.-])[\w"'.-]+[ \t]*=[ \t]*/g;
const INLINE_BARE = /[^\s,}]+/y;

const redactInlineTable = (setting: string, key: string): string =>
  key +
  replaceValues(
    setting.slice(key.length),
    INLINE_KEY,
    (table, start) => quotedEnd(table, start, true) ?? matchEnd(INLINE_BARE, table, start),
    ([name], value) => redactEnvAssignment(name + value, name),
  );

/** `prefix` is what stands before the value: the name, which may be dotted and quoted, and the equals sign. */
export function redactEnvAssignment(assignment: string, prefix: string): string {
  if (assignment === prefix) return assignment;
  const name = prefix.slice(0, prefix.lastIndexOf("=")).replace(/[\s"']/g, "");
  return isEnvironmentSelector(name) ? applyRedactionRules(assignment, false) : `${prefix}"[redacted]"`;
}
