import { z } from "zod";

export type JsonValue =
  string | number | boolean | null | readonly JsonValue[] | { readonly [key: string]: JsonValue };

/** Any JSON value, for fields whose content is free. */
export const JsonValueSchema: z.ZodType<JsonValue> = z.json();
