import { z } from "zod";

/** A SHA-256 digest in hexadecimal digits. */
export const DigestSchema = z.string().regex(/^[0-9a-f]{64}$/);
