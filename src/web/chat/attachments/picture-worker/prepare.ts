import {
  ATTACHMENT_IMAGE_SIDE,
  ATTACHMENT_PREVIEW_MAX_BYTES,
  ATTACHMENT_PREVIEW_SIDE,
  IMAGE_INLINE_MAX_BYTES,
} from "@mivo/shared/runtime/protocol/attachments";
import { isStillImage } from "./still-image";

const PREVIEW_QUALITIES = [0.8, 0.6, 0.4];
const QUALITY = 0.85;
const SHRINK_STEP = 0.9;

/** What a picture is prepared for: to be shown small, or to be sent whole in one request. */
export type Purpose = "preview" | "sending";

/** Null where there is nothing better than the file itself. Rejects where it is no picture, or stays too large. */
export const preparePicture = (file: Blob, mediaType: string, purpose: Purpose): Promise<Blob | null> =>
  purpose === "preview" ? makePreview(file) : makeSendable(file, mediaType);

async function makePreview(file: Blob): Promise<Blob> {
  const canvas = await draw(file, ({ width, height }) => ATTACHMENT_PREVIEW_SIDE / Math.max(width, height));
  for (const quality of PREVIEW_QUALITIES) {
    const preview = await canvas.convertToBlob({ type: "image/jpeg", quality });
    if (preview.size <= ATTACHMENT_PREVIEW_MAX_BYTES) return preview;
  }
  throw new Error("Image preview stayed too large");
}

async function makeSendable(file: Blob, mediaType: string): Promise<Blob | null> {
  const fits = file.size <= IMAGE_INLINE_MAX_BYTES;
  const isStill = isStillImage(new Uint8Array(await file.arrayBuffer()), mediaType);
  if (fits && !isStill) return null;
  const type =
    mediaType === "image/heic" ? "image/jpeg" : mediaType === "image/gif" ? "image/png" : mediaType;
  let isSmaller = true;
  let canvas = await draw(file, ({ width, height }) => {
    isSmaller = Math.max(width, height) > ATTACHMENT_IMAGE_SIDE;
    return ATTACHMENT_IMAGE_SIDE / Math.max(width, height);
  });
  if (fits && !isSmaller) return null;
  let copy = await canvas.convertToBlob({ type, quality: QUALITY });
  if (fits) return copy.size < file.size ? copy : null;
  while (copy.size > IMAGE_INLINE_MAX_BYTES) {
    if (canvas.width === 1 && canvas.height === 1) throw new Error("Image could not fit");
    canvas = await draw(copy, () => SHRINK_STEP);
    copy = await canvas.convertToBlob({ type, quality: QUALITY });
  }
  return copy;
}

/** Draws a picture the right way up, never larger than it is. */
async function draw(file: Blob, scaleOf: (picture: ImageBitmap) => number): Promise<OffscreenCanvas> {
  const picture = await createImageBitmap(file, { imageOrientation: "from-image" });
  try {
    const scale = Math.min(1, scaleOf(picture));
    const size = (side: number) => Math.max(1, Math.round(side * scale));
    const canvas = new OffscreenCanvas(size(picture.width), size(picture.height));
    const context = canvas.getContext("2d");
    if (!context) throw new Error("Image could not be prepared");
    context.imageSmoothingQuality = "high";
    context.drawImage(picture, 0, 0, canvas.width, canvas.height);
    return canvas;
  } finally {
    picture.close();
  }
}
