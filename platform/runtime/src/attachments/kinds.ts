import type { ImageMediaType } from "@mivo/shared/runtime/protocol/attachments";

/** Which kind of file the first bytes begin; null for all that has no mark of its own, such as text. */
type Content = ImageMediaType | "image/heic" | "application/pdf" | "zip" | null;

export const CONTENT_BYTES = 64;

export function contentOf(start: Uint8Array): Content {
  const text = String.fromCharCode(...start.subarray(0, CONTENT_BYTES));
  if (text.startsWith("\xff\xd8\xff")) return "image/jpeg";
  if (text.startsWith("\x89PNG\r\n\x1a\n")) return "image/png";
  if (/^GIF8[79]a/.test(text)) return "image/gif";
  if (/^RIFF[\s\S]{4}WEBP/.test(text)) return "image/webp";
  if (/^[\s\S]{4}ftyp(?:[\s\S]{4}){0,8}?(?:hei[cxms]|hev[cx]|mif1|msf1)/.test(text)) return "image/heic";
  if (text.startsWith("%PDF-")) return "application/pdf";
  return text.startsWith("PK") ? "zip" : null;
}

const PICTURE = /^image\/(?:jpeg|png|webp|gif|heic)$/;
const OFFICE = /^application\/vnd\.openxmlformats-officedocument\./;

/** Whether a file can be what it says it is. One picture may pass for another: it is kept as what it is. */
export function fitsMediaType(mediaType: string, content: Content): boolean {
  if (PICTURE.test(mediaType)) return content !== null && PICTURE.test(content);
  if (OFFICE.test(mediaType)) return content === "zip";
  return mediaType !== "application/pdf" || content === "application/pdf";
}
