import { createRequire } from "node:module";
import {
  ATTACHMENT_IMAGE_MAX_BYTES,
  ATTACHMENT_IMAGE_SIDE,
  ATTACHMENT_PREVIEW_MAX_BYTES,
  ATTACHMENT_PREVIEW_SIDE,
  type ImageMediaType,
} from "@mivo/shared/runtime/protocol/attachments";

const PREVIEW_QUALITIES = [80, 60, 40];

interface Size {
  readonly width: number;
  readonly height: number;
}

/** What is used here of sharp. */
interface Picture {
  metadata(): Promise<{ readonly autoOrient: Size; readonly pages?: number }>;
  autoOrient(): Picture;
  resize(size: { width: number; height: number; fit: "inside"; withoutEnlargement: true }): Picture;
  flatten(on: { background: string }): Picture;
  toFormat(format: string, options?: { quality: number }): Picture;
  toBuffer(options: { resolveWithObject: true }): Promise<{ readonly data: Buffer; readonly info: Size }>;
}
type OpenPicture = (path: string, options: { failOn: "truncated" }) => Picture;

/** A large native library: it is loaded with the first picture. */
const openPicture = (path: string): Picture =>
  (createRequire(import.meta.url)("sharp") as OpenPicture)(path, { failOn: "truncated" });

interface PreparedPicture extends Size {
  /** Null where the file itself can be shown and given to AI apps. */
  readonly smaller: Buffer | null;
  readonly media_type: ImageMediaType;
  /** A small JPEG. */
  readonly preview: Buffer;
}

/** Makes of a picture what is shown of it and what AI apps take. Rejects where it is broken. */
export async function preparePicture(
  path: string,
  media_type: ImageMediaType,
  bytes: number,
): Promise<PreparedPicture> {
  const { autoOrient, pages = 1 } = await openPicture(path).metadata();
  const { width, height } = autoOrient;
  const preview = await makePreview(path);
  const fits = bytes <= ATTACHMENT_IMAGE_MAX_BYTES;
  // A smaller copy would stand still.
  if (fits && (pages > 1 || Math.max(width, height) <= ATTACHMENT_IMAGE_SIDE))
    return { smaller: null, media_type, width, height, preview };
  const small = within(openPicture(path), ATTACHMENT_IMAGE_SIDE);
  const format = media_type === "image/gif" ? "image/png" : media_type;
  const copy = await encode(small, format);
  if (copy.data.length <= ATTACHMENT_IMAGE_MAX_BYTES)
    return { smaller: copy.data, media_type: format, ...copy.info, preview };
  const { data, info } = await encode(small.flatten({ background: "white" }), "image/jpeg");
  return { smaller: data, media_type: "image/jpeg", ...info, preview };
}

const within = (picture: Picture, side: number) =>
  picture.autoOrient().resize({ width: side, height: side, fit: "inside", withoutEnlargement: true });

async function encode(picture: Picture, media_type: ImageMediaType) {
  const options = media_type === "image/png" ? undefined : { quality: 85 };
  const { data, info } = await picture
    .toFormat(media_type.slice("image/".length), options)
    .toBuffer({ resolveWithObject: true });
  return { data, info: { width: info.width, height: info.height } };
}

async function makePreview(path: string): Promise<Buffer> {
  for (const quality of PREVIEW_QUALITIES) {
    const { data } = await within(openPicture(path), ATTACHMENT_PREVIEW_SIDE)
      .flatten({ background: "white" })
      .toFormat("jpeg", { quality })
      .toBuffer({ resolveWithObject: true });
    if (data.length <= ATTACHMENT_PREVIEW_MAX_BYTES) return data;
  }
  throw new Error("The preview stayed too large");
}
