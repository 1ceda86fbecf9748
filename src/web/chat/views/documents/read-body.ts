import { MAX_EDIT_BYTES } from "@mivo/shared/runtime/views";
import { decodeText } from "@mivo/shared/values/text-bytes";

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
