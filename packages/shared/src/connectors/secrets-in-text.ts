import { isCredentialName } from "./address";

/** The word in front of a key, which says how it is used and is no secret. */
export const KEY_SCHEME = /^(?:Bearer|Basic|Token|API-?Key)\s+/i;

/** A name and, if one follows, its value: a header, a field of JSON or of a database's address. */
const NAMED =
  /([a-z][\w-]*)(?=(["']?\s*[:=]\s*["']?(?:(?:Bearer|Basic|Token|API-?Key)\s+)?)([^\s"'&;,}]+))/gi;
const AUTHORIZED = /\b((?:Bearer|Basic)\s+)([\w.~+/=-]{8,})/gi;
/** The password in an address of any kind. */
const SIGNED_IN = /\b([a-z][a-z0-9+.-]*:\/\/[^\s/?#@:]*:)([^\s/?#]+)@/gi;

/** Puts something else in place of each secret that stands in a text, such as "Authorization: Bearer …". */
export function replaceSecrets(text: string, replace: (secret: string) => string): string {
  const found = [
    ...Array.from(text.matchAll(NAMED), ({ index, 1: name = "", 2: joint = "", 3: value = "" }) => {
      const isSecret = isCredentialName(name, joint.includes(":") ? "header" : "named");
      return { start: index + name.length + joint.length, value: isSecret ? value : "" };
    }),
    ...[AUTHORIZED, SIGNED_IN].flatMap((pattern) =>
      Array.from(text.matchAll(pattern), ({ index, 1: before = "", 2: value = "" }) => ({
        start: index + before.length,
        value,
      })),
    ),
  ].sort((one, other) => one.start - other.start);
  let shown = "";
  let end = 0;
  for (const { start, value } of found) {
    // What refers to a variable is no secret itself.
    if (start < end || value === "" || value.startsWith("$")) continue;
    shown += text.slice(end, start) + replace(value);
    end = start + value.length;
  }
  return shown + text.slice(end);
}
