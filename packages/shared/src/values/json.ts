import { z } from "zod";
import { isPlainObject } from "./equality";

export type JsonValue =
  string | number | boolean | null | readonly JsonValue[] | { readonly [key: string]: JsonValue };

/** Any JSON value, nested to any depth, for fields whose content is free. */
export const JsonValueSchema = z.custom<JsonValue>(isJsonValue, "not a JSON value");

// A list of open values instead of recursion: a deep value must not exhaust the stack.
function isJsonValue(value: unknown): boolean {
  const open = [value];
  while (open.length > 0) {
    const next = open.pop();
    if (next === null || typeof next === "string" || typeof next === "boolean") continue;
    if (typeof next === "number") {
      if (!Number.isFinite(next)) return false;
    } else if (Array.isArray(next) || isPlainObject(next)) {
      for (const inner of Object.values(next)) open.push(inner);
    } else {
      return false;
    }
  }
  return true;
}

/** The data in a text; undefined where it is not JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
