import { rm } from "node:fs/promises";
import { z } from "zod";
import { reportMainError } from "../process/errors";
import type { AccountFetch } from "./api";
import { readFileOrNull, writePrivateFile } from "./vault";

const MAX_BYTES = 1024 * 1024;
const CONTENT_TYPES = ["image/png", "image/jpeg", "image/gif", "image/webp"];

const CachedPictureSchema = z.object({
  /** Where it was fetched from. */
  url: z.string(),
  data_url: z.string().min(1),
});

export interface AvatarCache {
  /** The picture as a data URL, the only form that the page shows; null when there is none to be had. */
  load(url: string | null): Promise<string | null>;
  clear(): Promise<void>;
}

/** Keeps the account's picture, so that it shows without a network, too. */
export function createAvatarCache(file: string, fetch: AccountFetch): AvatarCache {
  /** Ends with each clearing: a picture that arrives later is nobody's any more. */
  let epoch = new AbortController();
  let lastWrite: Promise<unknown> = Promise.resolve();
  const clear = async () => {
    epoch.abort();
    epoch = new AbortController();
    await lastWrite;
    await rm(file, { force: true });
  };

  const readCached = async () => {
    try {
      const bytes = await readFileOrNull(file);
      return bytes && CachedPictureSchema.parse(JSON.parse(bytes.toString("utf8")));
    } catch (error) {
      reportMainError(error, { site: "main.avatar.cache" });
      return null;
    }
  };

  return {
    async load(url) {
      try {
        if (url === null) {
          await clear();
          return null;
        }
        const { signal } = epoch;
        const cached = await readCached();
        if (cached?.url === url) return cached.data_url;
        const data_url = await readPicture(await fetch(url));
        if (data_url === null || signal.aborted) return data_url;
        const written = writePrivateFile(file, JSON.stringify({ url, data_url }), signal);
        lastWrite = written.catch(() => {});
        await written;
        return data_url;
      } catch (error) {
        reportMainError(error, { site: "main.avatar.load" });
        return null;
      }
    },
    clear,
  };
}

async function readPicture(response: Response): Promise<string | null> {
  const [type = ""] = (response.headers.get("content-type") ?? "").split(";");
  const contentType = type.trim();
  const isAcceptable =
    response.ok &&
    CONTENT_TYPES.includes(contentType) &&
    Number(response.headers.get("content-length") ?? 0) <= MAX_BYTES;
  const bytes = isAcceptable ? await readBytes(response) : null;
  return bytes?.length ? `data:${contentType};base64,${bytes.toString("base64")}` : null;
}

/** The body, unless it grows beyond the limit. */
async function readBytes({ body }: Response): Promise<Buffer | null> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  // Leaving the loop cancels the download.
  for await (const chunk of body ?? []) {
    size += chunk.length;
    if (size > MAX_BYTES) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
