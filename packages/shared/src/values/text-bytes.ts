/** Spreadsheets on Windows still save tables in its old code page, and some texts in UTF-16, which may not say so. */
export function decodeText(bytes: Uint8Array): string {
  const [first, second] = bytes;
  if ((first === 0xff && second === 0xfe) || (first && second === 0))
    return new TextDecoder("utf-16le").decode(bytes);
  if ((first === 0xfe && second === 0xff) || (first === 0 && second))
    return new TextDecoder("utf-16be").decode(bytes);
  const text = new TextDecoder().decode(bytes);
  // One damaged letter among others does not make it another encoding.
  const isOther = text.includes("\ufffd") && !/[^\p{ASCII}\ufffd]/u.test(text);
  return isOther ? new TextDecoder("windows-1252").decode(bytes) : text;
}
