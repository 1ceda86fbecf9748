import { type Hide, replaceRandomWords } from "./secret-looks";
import { matchEnd } from "./value-end";

// Secrets that their shape alone gives away.

const KEY_BEGIN = /-----BEGIN [A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----/gi;
const KEY_END = /-----END [A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----/gi;
/** What a key without an end line is taken to hold: its headers and its lines, in serialized text too. */
const KEY_BODY =
  /(?:(?:\s|\\+[nr])*[A-Z][A-Za-z-]*: [^\r\n\\]*)*[A-Za-z0-9+/=\s]*(?:\\+[nr][A-Za-z0-9+/=\s]*)*/y;

/** Replaces private keys in the PEM format, also those that were cut off. */
function replacePrivateKeys(text: string, hide: Hide): string {
  let replaced = "";
  let copied = 0;
  let hasEnd = true;
  KEY_BEGIN.lastIndex = 0;
  for (let begin = KEY_BEGIN.exec(text); begin !== null; begin = KEY_BEGIN.exec(text)) {
    replaced += text.slice(copied, begin.index);
    // When one key has no end line, none of those after it has: the rest is not searched again.
    KEY_END.lastIndex = KEY_BEGIN.lastIndex;
    hasEnd &&= KEY_END.test(text);
    copied = hasEnd ? KEY_END.lastIndex : matchEnd(KEY_BODY, text, KEY_BEGIN.lastIndex);
    replaced += hide(text.slice(begin.index, copied));
    KEY_BEGIN.lastIndex = copied;
  }
  return replaced + text.slice(copied);
}

/** Looked at backwards from the end of what a word begins with: to find that first is faster. */
const startOfWord = (beginning: string) => String.raw`${beginning}(?<=(?:\b|\\[nrt])${beginning})`;

const AWS_KEY_ID = new RegExp(String.raw`${startOfWord("A(?:KI|SI)A")}[A-Z0-9]{16}\b`, "g");
const AWS_SECRET = /(?<![A-Za-z0-9/+=])[A-Za-z0-9/+=]{40}(?![A-Za-z0-9/+=])/g;

/**
 * Replaces what may be the secret to an AWS key id. It has no shape of its own, so it is looked for only where an id
 * stands: on the same line, or in the same text when that is one value.
 */
function replaceAwsSecrets(text: string, hide: Hide, isOneValue: boolean): string {
  let replaced = "";
  let copied = 0;
  AWS_KEY_ID.lastIndex = 0;
  for (let id = AWS_KEY_ID.exec(text); id !== null; id = AWS_KEY_ID.exec(text)) {
    const lineBreak = isOneValue ? -1 : text.indexOf("\n", id.index);
    const start = isOneValue ? 0 : text.lastIndexOf("\n", id.index) + 1;
    const end = lineBreak === -1 ? text.length : lineBreak;
    replaced += text.slice(copied, start) + text.slice(start, end).replace(AWS_SECRET, hide);
    copied = end;
    AWS_KEY_ID.lastIndex = end;
  }
  return replaced + text.slice(copied);
}

const BEARER = new RegExp(String.raw`${startOfWord("Bearer")}\s+[A-Za-z0-9._~+/=-]+`, "gi");
/** A JSON Web Token or its like. A run without a dot is matched too, so that it is read only once. */
const JSON_TOKEN = new RegExp(String.raw`${startOfWord("eyJ")}[\w-]+(?:\.[\w-]*(?:\.[\w-]*)?)?`, "gi");
const VENDOR_KEY = new RegExp(
  [
    String.raw`whsec_[\w-]{16,}\b`,
    String.raw`${startOfWord("[srp]k[_-]")}[\w-]{8,}`,
    String.raw`gh[pousr]_[A-Z0-9]{16,}\b`,
    String.raw`gl(?:pat|rt|dt|cbt|ptt|ft|soat|agent|imt)-[\w-]{20,}`,
    String.raw`(?:HRKU|NRAK)-[A-Z0-9-]{27,}\b`,
    String.raw`github_pat_\w{16,}\b`,
    AWS_KEY_ID.source,
    String.raw`AIza[\w-]{35}\b`,
    String.raw`[sr]k_live_[A-Z0-9]{16,}\b`,
    String.raw`npm_[A-Z0-9]{20,}\b`,
    String.raw`(?:hf|api_org)_[A-Z]{34}\b`,
    String.raw`AGE-SECRET-KEY-1[A-Z0-9]{20,}\b`,
    String.raw`LTAI[A-Z0-9]{12,}\b`,
    String.raw`dapi[A-F0-9]{32}\b`,
    String.raw`[A-F0-9]{32}-us\d{1,2}\b`,
    String.raw`(?:amzn\.mws\.|pat-[A-Z]{2}\d-|access-(?:production|development|sandbox)-)[A-F0-9-]{36}\b`,
    String.raw`(?:xox[abeprs]|xapp)-[A-Z0-9-]{10,}\b`,
  ].join("|"),
  "gi",
);

/** Whoever knows such an address may post there. */
const WEBHOOK =
  /((?:\/\/hooks\.|[/.]webhook)[^\s"'<>/]{0,100}\/(?<=https?:\/\/[^\s"'<>]{0,200}))[^\s"'<>\\]+/gi;

interface Shapes {
  /** Leaves alone what may as well be something else. */
  readonly onlySure?: boolean;
  /** The text is a single value, which may span lines. */
  readonly isOneValue?: boolean;
}

/** The pieces that a key of a maker has at least one of, unlike an example or a name that only begins like it. */
const KEY_PIECE = /[a-z0-9]{16}|\d[a-f0-9-]{16}/i;

/** Replaces every secret that has a shape of its own: private keys, bearer credentials, keys by their makers' prefixes, webhooks. */
export function replaceSecretShapes(
  text: string,
  hide: Hide,
  { onlySure = false, isOneValue = false }: Shapes = {},
): string {
  const hideWhole = (secret: string) => (onlySure && !KEY_PIECE.test(secret) ? secret : hide(secret));
  const keys = replacePrivateKeys(replaceAwsSecrets(text, hide, isOneValue), hide);
  return replaceRandomWords(keys, hide, onlySure)
    .replace(BEARER, hideWhole)
    .replace(JSON_TOKEN, (token) => (token.includes(".") ? hideWhole(token) : token))
    .replace(VENDOR_KEY, hideWhole)
    .replace(WEBHOOK, (address: string, start: string) => start + hide(address.slice(start.length)));
}

export const scrubSecretShapes = (text: string): string => replaceSecretShapes(text, () => "‹secret›");
