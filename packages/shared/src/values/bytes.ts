import { z } from "zod";

/** Bytes by their tag, not their class: they may come from another realm than the code that checks them. */
export const BytesSchema = z.custom<Uint8Array>(
  (value) => Object.prototype.toString.call(value) === "[object Uint8Array]",
);
