import { MAX_EDIT_BYTES } from "@mivo/shared/runtime/views";

/** The most that is read of a document. */
const VIEW_BODY_LIMIT_BYTES = MAX_EDIT_BYTES;

/** The text of an answer; null, without reading on, for one that is too large. */
export async function readViewBody(response: Response): Promise<string | null> {
  const reader = response.body?.getReader();
  if (!reader) return "";
  const decoder = new TextDecoder();
  let text = "";
  let bytes = 0;
  try {
    for (;;) {
      const { done, value } = await reader.read();
      if (done) return text + decoder.decode();
      bytes += value.length;
      if (bytes > VIEW_BODY_LIMIT_BYTES) {
        await reader.cancel();
        return null;
      }
      text += decoder.decode(value, { stream: true });
    }
  } finally {
    reader.releaseLock();
  }
}
