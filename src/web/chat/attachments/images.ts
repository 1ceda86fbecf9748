import type { PictureReply, PictureRequest } from "./picture-worker/entry";
import { readFileAsDataUrl } from "./read-file";

function prepare(request: PictureRequest): Promise<Blob | null> {
  const worker = new Worker(new URL("./picture-worker/entry.ts", import.meta.url), { type: "module" });
  const reply = new Promise<Blob | null>((resolve, reject) => {
    worker.addEventListener("message", ({ data }: MessageEvent<PictureReply>) =>
      data.ok ? resolve(data.picture) : reject(new Error(data.message)),
    );
    worker.addEventListener("error", () => reject(new Error("Image could not be prepared")));
  });
  worker.postMessage(request);
  return reply.finally(() => worker.terminate());
}

/** A small JPEG to show in place of the picture; null where it cannot be drawn. */
export async function makeImageThumbnail(file: Blob): Promise<string | null> {
  try {
    const preview = await prepare({ file, mediaType: file.type, purpose: "preview" });
    return preview && (await readFileAsDataUrl(preview));
  } catch {
    return null;
  }
}

/** The picture as it is sent in one request: smaller where that loses nothing that a reader would see. */
export async function shrinkImage(file: Blob, mediaType: string): Promise<string> {
  return readFileAsDataUrl((await prepare({ file, mediaType, purpose: "sending" })) ?? file);
}
