import { type Purpose, preparePicture } from "./prepare";

// Decodes, shrinks and encodes one picture, which would freeze the page for a moment. The page ends the worker then.

export interface PictureRequest {
  readonly file: Blob;
  readonly mediaType: string;
  readonly purpose: Purpose;
}

export type PictureReply =
  { readonly ok: true; readonly picture: Blob | null } | { readonly ok: false; readonly message: string };

addEventListener("message", async ({ data }: MessageEvent<PictureRequest>) => {
  const reply = (answer: PictureReply) => postMessage(answer);
  try {
    reply({ ok: true, picture: await preparePicture(data.file, data.mediaType, data.purpose) });
  } catch (error) {
    reply({ ok: false, message: error instanceof Error ? error.message : String(error) });
  }
});
