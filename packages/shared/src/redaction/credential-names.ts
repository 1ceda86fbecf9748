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
