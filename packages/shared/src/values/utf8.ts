const encoder = new TextEncoder();

/** The length of a text in UTF-8 bytes, as limits on the wire count it. */
export const utf8Length = (text: string): number => encoder.encode(text).length;

/** The text that the bytes are, its byte-order mark included; fails where they are none. */
export const decodeUtf8 = (bytes: Uint8Array): string =>
  new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
