import { CREDENTIAL_NAME } from "./credential-names";
import { DOUBTFUL_NAME, isCredentialLike, isSecretBehind, PLAIN_PATH } from "./secret-looks";
import { AFTER_ESCAPE, bareEnd, headerEnd, matchEnd, quotedEnd, replaceValues } from "./value-end";

// Which variables, flags and addresses carry credentials, and the secrets that this process was told to remember.
// The text functions take the marker that stands for what they remove.

// Environment variables

const SENSITIVE_ENV =
  /KEY|TOKEN|SECRET|PASSWORD|PASS|(?:^|_)PWD(?:_|$)|AUTH|CREDENTIAL|PRIVATE|SESSION|COOKIE|DSN/i;

/** Whether a variable chooses a behaviour, and so never holds a secret. */
export const isEnvironmentSelector = (name: string): boolean => /_(?:BACKEND|MODE|PROVIDER)$/i.test(name);

/** Whether the value of a variable may be told whatever it is. */
export const isPublicEnvironmentAssignment = (name: string): boolean =>
  name === "PATH" || isEnvironmentSelector(name);

/** Whether the name of a variable says that it may hold a secret. */
const isSensitiveVariable = (name: string): boolean =>
  SENSITIVE_ENV.test(name) && !isEnvironmentSelector(name);

/** Whether a variable holds a secret by its name and by what its value looks like. */
export function isCredentialEnvironmentValue(name: string, value: string): boolean {
  if (name === "PWD" || !isSensitiveVariable(name)) return false;
  const candidate = value.trim().replace(/^["']|["']$/g, "");
  return candidate.length >= 8 && isCredentialLike(candidate);
}

/** Whether an assigned value is a path without anything that could stand for more. */
export function isPlainAssignmentPath(value: string): boolean {
  const path = /^(["'])(.*)\1$/s.exec(value)?.[2] ?? value;
  if (path === "~") return true;
  const hasUser = /^[\\/]{2}[^\\/]*@/.test(path);
  return PLAIN_PATH.test(path) && !/[$`\s"'‹›]/.test(path) && !hasUser;
}

/** Where a name begins that is not glued to other text; a line break may be an escape. */
const NAME_START = String.raw`(?:(?<![?&A-Za-z0-9_\\])|${AFTER_ESCAPE})`;
/** An empty value ends with its line; the next line is a variable of its own. */
const VARIABLE = new RegExp(`${NAME_START}([A-Z_][A-Z0-9_]*)([ \\t]*(?:=|:(?![\\\\/]))[ \\t]*)`, "g");
const BARE_VALUE = /[^\s,;}\]]+/y;

/** The end of an assigned value: of the quoted text at `start`, or of the run of characters there. */
export const assignedEnd = (text: string, start: number): number =>
  quotedEnd(text, start) ?? bareEnd(BARE_VALUE, text, start);

/** Hides the value of every upper-case name, whatever it is; plain paths may stay under harmless names. */
export const scrubEnvironmentAssignments = (text: string, marker: string, keepPlainPaths = false): string =>
  replaceValues(text, VARIABLE, variableEnd, ([, name = "", separator], value) => {
    const isHarmless = keepPlainPaths && separator === "=" && !SENSITIVE_ENV.test(name);
    return isHarmless && isPlainAssignmentPath(value) ? undefined : `${name}=${marker}`;
  });

/** A value that stays is passed over, for others may follow right behind it. */
const variableEnd = (text: string, start: number, [, name = ""]: RegExpExecArray) =>
  isPublicEnvironmentAssignment(name) ? start : assignedEnd(text, start);

const VARIABLE_FIELD = /["']([A-Z][A-Z0-9_]*)\\*["']\s*:\s*(?=(\\*["']))/g;

/** Hides the values of variables in an environment that was written out as JSON. */
export const scrubEnvironmentEntries = (text: string, marker: string): string =>
  replaceValues(
    text,
    VARIABLE_FIELD,
    (_, start) => quotedEnd(text, start, true) ?? start,
    ([label, name = "", quote]) =>
      isSensitiveVariable(name) ? `${label}${quote}${marker}${quote}` : undefined,
  );

/** Rewrites a field that holds a whole environment, so that only its selectors keep a value. */
export function scrubEnvironmentContainer(
  field: string,
  value: unknown,
  scrubName: (name: string) => string,
  scrubSelector: (value: unknown) => unknown,
): unknown {
  if (!/^(?:process_)?env$|^environment$/i.test(field)) return undefined;
  if (typeof value !== "object" || value === null || Array.isArray(value)) return "‹secret›";
  const entries = Object.entries(value).map(([name, entry]) => [
    scrubName(name),
    isEnvironmentSelector(name) ? scrubSelector(entry) : "‹secret›",
  ]);
  return Object.fromEntries(entries.filter(([, entry]) => entry !== undefined));
}

// Command-line flags

/** What parts a flag from its value; in a list both stand in quotes. */
const FLAG_VALUE = String.raw`(?:=|\s+(?!-)|(\\*["'])[\s,]*(?:\\+[nrt][\s,]*)*\1(?!--))`;
const CREDENTIAL_FLAG = new RegExp(
  String.raw`(?<!-)--(?![\w-]{129})(?=[\w-]*${CREDENTIAL_NAME})[\w-]+${FLAG_VALUE}`,
  "gi",
);
/** Flags that pass a secret to one program and something else to another. */
const DOUBTFUL_FLAG = new RegExp(
  String.raw`(?<![\w-])(?:--(?![\w-]{129})[\w-]*${DOUBTFUL_NAME}|-[kp])${FLAG_VALUE}`,
  "gi",
);
const COLON = /\s*:/y;
/** Backslashes belong to the value, unless they escape what ends it in serialized text. */
const BARE_FLAG_VALUE = /[^\s"'\\]*(?:\\+(?![\\"'nrt])[^\s"'\\]*)*/y;

/** Hides the value of every flag that is named after a credential, in a command line or in a list of arguments. */
export const scrubCredentialFlags = (text: string, marker: string): string =>
  replaceValues(
    replaceValues(text, CREDENTIAL_FLAG, flagValueEnd, ([flag]) => flag + marker),
    DOUBTFUL_FLAG,
    flagValueEnd,
    ([flag], value) => (isFlaggedSecret(flag, value) ? flag + marker : undefined),
  );

const SHORT_FLAGS: Readonly<Record<string, string>> = { "-k": "key", "-p": "pass" };

/** Whether what follows such a flag is a secret. */
export function isFlaggedSecret(flag: string, value: string): boolean {
  const [name = ""] = /^[\w-]+/.exec(flag) ?? [];
  const meant = SHORT_FLAGS[name.toLowerCase()];
  return isSecretBehind(meant && !value.includes("/") ? meant : name, value);
}

function flagValueEnd(
  text: string,
  start: number,
  { 0: flag, 1: listQuote, index }: RegExpExecArray,
): number {
  if (listQuote !== undefined) {
    const { end, closing } = headerEnd(text, start, listQuote.slice(-1), listQuote.length - 1);
    const isKey = matchEnd(COLON, text, end) > end;
    return isKey ? start : end - closing.length;
  }
  const end = quotedEnd(text, start) ?? matchEnd(BARE_FLAG_VALUE, text, start);
  // An argument that is quoted as a whole may hold blanks.
  const outerQuote = /\\*["']$/.exec(text.slice(Math.max(index - 8, 0), index))?.[0];
  if (outerQuote === undefined || !flag.endsWith("=")) return end;
  const argument = headerEnd(text, end, outerQuote.slice(-1), outerQuote.length - 1);
  const isOneLine = argument.closing !== "" && !text.slice(end, argument.end).includes("\n");
  return isOneLine ? argument.end - argument.closing.length : end;
}

// Secrets known by their value

const remembered = new Set<string>();
let longestFirst: readonly string[] = [];

/** Hides the value in every text from now on; returns what forgets it again. */
export function rememberSentrySecret(value: string): () => void {
  // Line breaks that were copied along do not stand in every text.
  const secret = value.trim();
  const forms = secret === "" ? [] : writtenForms(secret);
  const update = (change: (form: string) => unknown) => {
    forms.forEach(change);
    longestFirst = inReplacingOrder(remembered);
  };
  if (!forms.every((form) => remembered.has(form))) update((form) => remembered.add(form));
  return () => update((form) => remembered.delete(form));
}

/** How a secret looks in plain text, in JSON, in JSON inside a JSON string, and in an address. */
function writtenForms(value: string): readonly string[] {
  const inJson = jsonEscaped(value);
  const inAddress = encodeURIComponent(value.replace(/\p{Surrogate}/gu, "\ufffd"));
  return [value, inJson, jsonEscaped(inJson), inAddress, inAddress.replaceAll("%20", "+")];
}

/** What a JSON string that holds the text shows between its quotes. */
export const jsonEscaped = (text: string): string => JSON.stringify(text).slice(1, -1);

/** Longest first, so that a secret that contains another one goes as a whole. */
export const inReplacingOrder = (secrets: Iterable<string>): readonly string[] =>
  [...new Set(secrets)].sort((a, b) => b.length - a.length);

/** What stands in the place of something removed. */
const MARKERS = [
  "‹secret›",
  "‹email›",
  "[redacted]",
  "[redacted private key]",
  "[email]",
  "[url]",
  "[circular]",
  "[truncated]",
];

/** Replaces secrets that are given in replacing order. */
export const replaceKnownSecrets = (text: string, secrets: readonly string[], marker: string): string =>
  secrets.reduce((rest, secret) => {
    if (!MARKERS.some((other) => other.includes(secret))) return rest.replaceAll(secret, marker);
    // A word of the markers themselves: inside one it stays, or every further pass would make the text longer.
    const pattern = new RegExp(`${MARKER.source}|${escapePattern(secret)}`, "g");
    return rest.replace(pattern, (found) => (found === secret ? marker : found));
  }, text);

/** A pattern that matches just this text. */
export const escapePattern = (text: string): string => text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");

export const MARKER = new RegExp(MARKERS.map(escapePattern).join("|"));

export const replaceRemembered = (text: string, marker: string): string =>
  replaceKnownSecrets(text, longestFirst, marker);

export const redactRememberedSentrySecrets = (text: string): string => replaceRemembered(text, "‹secret›");

// Addresses without a host, as in the log line of a request

/** A query; what is before it is looked at backwards from the question mark, once. */
const RELATIVE_QUERY = /\?(?<=(?:^|[\s("'=])([^\s"'<>?#:=]*)\?)([^\s"'<>#]*?)(?=\\[nrt]|[\s"'<>#]|$)/g;

/** Hides the values in the query of a relative address, and keeps its keys. */
export const scrubRelativeUrlQueries = (text: string, marker: string): string =>
  text.replace(RELATIVE_QUERY, (found, path: string, query: string) => {
    const hasValue = /^[^;&|=]*=/.test(query);
    const isExitStatus = path.endsWith("$") && (path === "$" || !hasValue);
    const isExpansion = path.lastIndexOf("${") > path.lastIndexOf("}") && (!hasValue || query.includes("}"));
    if (isExitStatus || isExpansion) return found;
    const keys = [...new URLSearchParams(query).keys()];
    return `?${keys.map((key) => `${encodeURIComponent(key)}=${marker}`).join("&")}`;
  });
