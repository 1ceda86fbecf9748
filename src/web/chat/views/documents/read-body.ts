import { MAX_EDIT_BYTES } from "@mivo/shared/runtime/views";

/** The most that is read of a document. */
const VIEW_BODY_LIMIT_BYTES = MAX_EDIT_BYTES;

/** The text of an answer; null, without reading on, for one that is too large. */
export async function readViewBody(response: Response): Promise<string | null> {
  const reader = response.body?.getReader();
  if (!reader) return "";
  const pieces: Uint8Array<ArrayBuffer>[] = [];
  let bytes = 0;
  try {
    for (;;) {
      const { done, value } = await reader.read();
      if (done) return decodeText(new Uint8Array(await new Blob(pieces).arrayBuffer()));
      bytes += value.length;
      if (bytes > VIEW_BODY_LIMIT_BYTES) {
        await reader.cancel();
        return null;
      }
      pieces.push(value);
    }
  } finally {
    reader.releaseLock();
  }
}

/** Spreadsheets on Windows still save tables in its old code page, and some texts in UTF-16. */
function decodeText(bytes: Uint8Array): string {
  const [first, second] = bytes;
  if (first === 0xff && second === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  if (first === 0xfe && second === 0xff) return new TextDecoder("utf-16be").decode(bytes);
  const text = new TextDecoder().decode(bytes);
  // One damaged letter among others does not make it another encoding.
  const isOther = text.includes("\ufffd") && !/[^\p{ASCII}\ufffd]/u.test(text);
  return isOther ? new TextDecoder("windows-1252").decode(bytes) : text;
}
