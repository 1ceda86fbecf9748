import {
  isPublicEnvironmentAssignment,
  replaceRemembered,
  scrubCredentialFlags,
  scrubEnvironmentEntries,
  scrubRelativeUrlQueries,
} from "./credential-policy";
import { scrubLabelledSecrets } from "./labelled-secrets";
import { redactHome, redactUserFolders, replaceEmails } from "./personal-text";
import { replaceSecretShapes } from "./secret-shapes";
import { replaceToldSecrets } from "./told-secrets";
import { AFTER_ESCAPE, bareEnd, matchEnd, quotedEnd, replaceValues } from "./value-end";

// Free text of a report (logs, configuration, error output, messages) as it may leave the computer.

/** Makes a text safe to leave the computer. `home` may be empty; the person's own e-mail address stays. */
export function redactText(text: string, home: string, ownEmail?: string | null): string {
  // Secrets known by their value go first, before a rule can cut one in two.
  const personal = redactHome(redactUserFolders(replaceRemembered(text, "[redacted]")), home);
  return replaceEmails(applyRedactionRules(personal, false), "[email]", ownEmail);
}

/** Removes the secrets of a free text or, with `isOneValue`, of a single value, whose secrets may span lines. */
export const applyRedactionRules = (text: string, isOneValue: boolean): string =>
  RULES.reduce((safe, rule) => rule(safe, isOneValue), text);

type RedactionRule = (text: string, isOneValue: boolean) => string;

/** What ends a value that may span lines: white space other than line breaks and tabs. */
const BLANK = String.raw` \u00a0\u1680\u2000-\u200a\u2028\u2029\u202f\u205f\u3000\ufeff`;

/** A header by its name, in a line, a record or a list of names and values. */
const CREDENTIAL_HEADER = String.raw`(?:(?<![\w-])|${AFTER_ESCAPE})((?:(?:proxy[-_]?)?authorization|(?:set-)?cookie)(?:["']?\s*[:=]\s*["']?|(\\*["'])\s*,\s*\2))`;
const HEADER_ON_LINE = new RegExp(`${CREDENTIAL_HEADER}[^\\r\\n"',]*[^\\r\\n"',\\\\]`, "gi");
const HEADER = new RegExp(`${CREDENTIAL_HEADER}[^"',]*[^"',\\\\]`, "gi");

const BEARER = new RegExp(String.raw`(?:\b|${AFTER_ESCAPE})(Bearer)\s+[A-Za-z0-9._~+/=-]+`, "g");

/** The user part of an address; the name may be missing. */
const URL_USER_ON_LINE = /(?<=[a-z0-9+.-]:\/\/)[^\s/:@"'<>]*:[^\s/"'<>]*@/gi;
const URL_USER = new RegExp(`(?<=[a-z0-9+.-]://)[^${BLANK}/:@"'<>]*:[^${BLANK}/"'<>]*@`, "gi");

const markOf = (secret: string) => (secret.startsWith("-----") ? "[redacted private key]" : "[redacted]");

export const RULES: readonly RedactionRule[] = [
  (text) => replaceRemembered(text, "[redacted]"),
  (text) => scrubCredentialFlags(text, "[redacted]"),
  (text) => scrubRelativeUrlQueries(text, "[redacted]"),
  (text, isOneValue) => text.replace(isOneValue ? HEADER : HEADER_ON_LINE, "$1[redacted]"),
  (text) => text.replace(BEARER, "$1 [redacted]"),
  (text, isOneValue) => replaceSecretShapes(text, markOf, { isOneValue }),
  (text) => replaceToldSecrets(text, markOf, false),
  (text, isOneValue) => text.replace(isOneValue ? URL_USER : URL_USER_ON_LINE, "[redacted]@"),
  (text) => scrubEnvironmentEntries(text, "[redacted]"),
  redactVariables,
  (text) => scrubLabelledSecrets(text, "[redacted]"),
];

const VARIABLE = new RegExp(String.raw`(?:\b|${AFTER_ESCAPE})([A-Z_][A-Z0-9_]*)[ \t]*=[ \t]*`, "g");
const BARE_ON_LINE = /[^\s,;}]+/y;
const BARE = new RegExp(`[^${BLANK}]+`, "y");

/** Every upper-case name loses its value, whatever it is. */
function redactVariables(text: string, isOneValue: boolean): string {
  const endOf = (_: string, start: number, [, name = ""]: RegExpExecArray) => {
    if (isPublicEnvironmentAssignment(name)) return start;
    return isOneValue
      ? (quotedEnd(text, start) ?? matchEnd(BARE, text, start))
      : (quotedEnd(text, start, true) ?? bareEnd(BARE_ON_LINE, text, start));
  };
  return replaceValues(text, VARIABLE, endOf, ([, name]) => `${name}=[redacted]`);
}
