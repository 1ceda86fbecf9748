import { isCredentialName } from "./credential-names";
import { type Hide, isSecretBehind } from "./secret-looks";
import { replaceSecretShapes } from "./secret-shapes";
import { replaceToldSecrets } from "./told-secrets";
import { matchEnd, replaceValues } from "./value-end";

// What a secret looks like, for whoever asks: before something is published, stored for all to see, or reported.

/** The word in front of a key, which says how it is used and is no secret. */
export const KEY_SCHEME = /^(?:Bearer|Basic|Token|API-?Key)\s+/i;

/** A name with what parts it from its value: of a setting, a header, a field of JSON or an option. */
const NAME =
  /(?<![\w-])((?:api |access )?[\w-]+)(?![\w-])(["']?\s*[:=]\s*|(?<=--[\w-]*)\s+(?!-))(["']?)(?:(?:Bearer|Basic|Token|API-?Key)\s+)?/gi;
const VALUE = /[^\s"'&;,}]+/y;
const QUOTED = { '"': /[^"\r\n]+/y, "'": /[^'\r\n]+/y };
/** Behind these any word is one, where nothing follows that would make it something else. */
const SURE_NAME = /(?:api[ _-]?key|access[ _-]?token|passw(?:or)?d|passord|senha)$/i;
const WORD = /^(?!(?:none|null|undefined)$)[\w+/=-]+$/i;
const ENDS_VALUE = /^[ \t]*(?:$|[\r\n;,#}])/;
const MAX_BLANKS = 80;

const AUTHORIZED = /\b((?:Bearer|Basic)\s+)([\w.~+/=-]{8,})/gi;
/** The password in an address of any kind. */
const SIGNED_IN = /(:\/\/[^\s/?#@:"'<>]*:)([^\s/?#"'<>]+)(?=@)/g;
/** How instructions write one that everybody has to fill in. */
const EXAMPLE = /^(?:[[<{%*].*|\W*(?:your|my|the)?[-_]?(?:pass(?:word|wd)?|pwd|secret|token|key)\W*)$/i;

/**
 * Puts something else in place of each secret in a text. In "writing", such as a note or a program, names of secrets are also
 * followed by other things; in a "setting" each value is meant as it stands.
 */
export function replaceSecrets(text: string, kind: "setting" | "writing", replace: Hide): string {
  const isWriting = kind === "writing";
  const isKey = (value: string) => !isWriting || (/^[\w+/=~-]+$/.test(value) && isSecretBehind("key", value));
  // What refers to a variable is no secret itself.
  const unlessVariable = (before: string, value: string) =>
    value.startsWith("$") ? undefined : before + replace(value);

  const named = replaceValues(
    text,
    NAME,
    (_, start, { 1: name = "", 2: joint = "", 3: quote }) => {
      const isNamed =
        isCredentialName(name, joint.includes(":") ? "header" : "named") || SURE_NAME.test(name);
      return isNamed ? matchEnd(QUOTED[quote as keyof typeof QUOTED] ?? VALUE, text, start) : start;
    },
    ({ 0: before, 1: name = "", 3: quote, index }, value) => {
      const end = index + before.length + value.length;
      const isWord = quote
        ? !value.includes("$")
        : WORD.test(value) && ENDS_VALUE.test(text.slice(end, end + MAX_BLANKS));
      const isSecret = isKey(value) || (SURE_NAME.test(name) && isWord);
      return isSecret ? unlessVariable(before, value) : undefined;
    },
  );
  const found = named
    .replace(AUTHORIZED, (all, before: string, value: string) =>
      isKey(value) ? before + replace(value) : all,
    )
    .replace(SIGNED_IN, (all, before: string, value: string) =>
      isWriting && EXAMPLE.test(value) ? all : (unlessVariable(before, value) ?? all),
    );
  const rest = replaceSecretShapes(found, replace, { onlySure: true });
  return isWriting ? replaceToldSecrets(rest, replace, true) : rest;
}

export function hasSecret(text: string): boolean {
  let isThere = false;
  replaceSecrets(text, "writing", (secret) => {
    isThere = true;
    return secret;
  });
  return isThere;
}
