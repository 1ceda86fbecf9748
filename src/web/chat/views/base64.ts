import { decodeUtf8 } from "@mivo/shared/values/utf8";

/** A call takes only so many arguments. */
const CHUNK = 0x8000;

/** The text's UTF-8 in Base64; null for a text that has none, because half of a character is missing. */
export function encodeUtf8Base64(text: string): string | null {
  return /\p{Surrogate}/u.test(text) ? null : encode(new TextEncoder().encode(text));
}

function encode(bytes: Uint8Array): string {
  let binary = "";
  for (let start = 0; start < bytes.length; start += CHUNK)
    binary += String.fromCharCode(...bytes.subarray(start, start + CHUNK));
  return btoa(binary);
}

/** The text with its byte-order mark; null for what this computer would not have written in the same way. */
export function decodeUtf8Base64(base64: string): string | null {
  try {
    const binary = atob(base64);
    if (btoa(binary) !== base64) return null;
    const bytes = Uint8Array.from(binary, (character) => character.charCodeAt(0));
    return decodeUtf8(bytes);
  } catch {
    return null;
  }
}
