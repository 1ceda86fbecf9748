import { type Purpose, preparePicture } from "../src/web/chat/attachments/picture-worker/prepare";

declare global {
  interface Window {
    /** Prepares a picture, given as base64, and tells what became of it; null where it stays as it is. */
    prepared(
      data: string,
      mediaType: string,
      purpose: Purpose,
    ): Promise<{ type: string; bytes: number; width: number; height: number } | null>;
  }
}

window.prepared = async (data, mediaType, purpose) => {
  const bytes = Uint8Array.from(atob(data), (character) => character.charCodeAt(0));
  const picture = await preparePicture(new Blob([bytes], { type: mediaType }), mediaType, purpose);
  if (!picture) return null;
  const { width, height } = await createImageBitmap(picture);
  return { type: picture.type, bytes: picture.size, width, height };
};
