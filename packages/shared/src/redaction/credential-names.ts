/** What credentials are called in flags, settings, JSON, headers and notes: a piece of a pattern that ignores case. */
export const CREDENTIAL_NAME =
  "(?:authorization|cookies?|password|passwd|passphrase|passord|(?<![a-z])senha|credentials?|secret|token|api[_-]?key|private[_-]?key|dsn)";

const MEASURE =
  /^(?:first_reply_token|(?:input|output|cache_read_input|cache_creation_input|context|context_window)_tokens)$/i;

/** Whether a field named after tokens holds a time or a count, as a value or as JSON writes it. */
export const isMeasure = (name: string, value: unknown): boolean =>
  MEASURE.test(name) && (value === null || typeof value === "number" || isWrittenMeasure(value));

const isWrittenMeasure = (value: unknown) =>
  typeof value === "string" && (value === "null" || isPlainNumber(value));

export const isPlainNumber = (text: string): boolean => /^[+-]?\d[\d_]*(?:\.\d+)?(?:e[+-]?\d+)?$/i.test(text);

/** Where a name stands: in an address's query, in a header, or in a named option or field. */
type NamePlace = "query" | "header" | "named";

const CREDENTIAL_WORDS: ReadonlySet<string> = new Set([
  "apikey",
  "cookie",
  "credential",
  "credentials",
  "pass",
  "passwd",
  "password",
  "pat",
  "secret",
  "token",
]);

const KEY_OF_A_CREDENTIAL =
  /(?:^|[-_])(?:api|access|client|consumer|private|secret|service|session|signing)[-_]key$/;

/** Whether a name says that its value is a secret, however the name is written: apiKey, X-API-Key, api_key. */
export function isCredentialName(name: string, place: NamePlace): boolean {
  const words = name
    .replace(/([A-Z])(?=[A-Z][a-z])/g, "$1_")
    .replace(/([a-z0-9])(?=[A-Z])/g, "$1_")
    .toLowerCase();
  const lastWord = words.slice(Math.max(words.lastIndexOf("-"), words.lastIndexOf("_")) + 1);
  if (CREDENTIAL_WORDS.has(lastWord)) return true;
  if (lastWord === "signature") return place !== "named";
  if (lastWord === "key") {
    return place === "header" || (place === "query" && words === "key") || KEY_OF_A_CREDENTIAL.test(words);
  }
  return words === "authorization" || words === "proxy-authorization";
}
