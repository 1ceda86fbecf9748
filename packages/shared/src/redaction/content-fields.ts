// Fields that carry what was said or written. Reports never do.

export const CONTENT_FIELDS =
  /^(?:body|request[-_]?body|response[-_]?body|prompts?|repl(?:y|ies)|messages|chat|contents?|file[-_]?contents|stdout)$/i;
const CHAT_FIELDS = /^(?:chat|prompts?|repl(?:y|ies))$/i;

/** Whether the field holds content; under a name like "chat" a flag or a count is none. */
export const isContentField = (name: string, value: unknown): boolean =>
  CONTENT_FIELDS.test(name) &&
  !(CHAT_FIELDS.test(name) && (typeof value === "boolean" || typeof value === "number"));

/** Whether a field named like a chat holds facts about one, not its text. */
export function isStructuredChatContext(name: string, value: unknown): boolean {
  if (!CHAT_FIELDS.test(name) || typeof value !== "object" || value === null) return false;
  const base: unknown = Object.getPrototypeOf(value);
  if (base !== null && base !== Object.prototype) return false;
  // Serialized bytes and lists of characters look like records too.
  const keys = Object.keys(value);
  const isBuffer = Reflect.get(value, "type") === "Buffer";
  return !isBuffer && (keys.length === 0 || keys.some((key) => !/^\d+$/.test(key)));
}
