import type { JsonValue } from "./json";

/** Read-only in depth; whatever may be any JSON is left as it is, since it never ends. */
export type ReadonlyDeep<Value> = [JsonValue] extends [Value]
  ? Value
  : Value extends object
    ? { readonly [Key in keyof Value]: ReadonlyDeep<Value[Key]> }
    : Value;
