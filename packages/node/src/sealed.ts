import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";

const CIPHER = "aes-256-gcm";
const VECTOR_BYTES = 12;
const TAG_BYTES = 16;
const NO_LABEL = Buffer.alloc(0);

/** Encrypts a text so that nobody reads or changes it without the key. It opens only with the same label. */
export function seal(key: Uint8Array, text: string, label = NO_LABEL): Buffer {
  const vector = randomBytes(VECTOR_BYTES);
  const cipher = createCipheriv(CIPHER, key, vector, { authTagLength: TAG_BYTES }).setAAD(label);
  const encrypted = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
  return Buffer.concat([vector, cipher.getAuthTag(), encrypted]);
}

/** Fails with another key or label, and where anything was changed. */
export function unseal(key: Uint8Array, sealed: Uint8Array, label = NO_LABEL): string {
  const textStart = VECTOR_BYTES + TAG_BYTES;
  const vector = sealed.subarray(0, VECTOR_BYTES);
  const decipher = createDecipheriv(CIPHER, key, vector, { authTagLength: TAG_BYTES })
    .setAAD(label)
    .setAuthTag(sealed.subarray(VECTOR_BYTES, textStart));
  return Buffer.concat([decipher.update(sealed.subarray(textStart)), decipher.final()]).toString("utf8");
}
