import { constants } from "node:fs";
import { type FileHandle, lstat, open } from "node:fs/promises";
import type { VoiceStatus } from "@mivo/shared/voice/contract";
import { type PinnedFetch, PinnedHostError, type PinnedResponse } from "../files/pinned-download";
import { isMissingFileError, reportMainError } from "../process/errors";
import type { ReleaseDownload } from "./release";

export type VoiceDownloadFailure = NonNullable<VoiceStatus["error"]>;

export class VoiceDownloadError extends Error {
  override readonly name = "VoiceDownloadError";
  readonly kind: VoiceDownloadFailure;

  constructor(kind: VoiceDownloadFailure, cause?: unknown) {
    super(`Voice download: ${kind}`, { cause });
    this.kind = kind;
  }
}

/** Never opens what a link leads to. */
export const NO_LINKS = constants.O_NOFOLLOW ?? 0;

/** Bytes of a file that is still being downloaded. */
export async function partialSize(partial: string): Promise<number> {
  try {
    const file = await lstat(partial);
    if (!file.isFile()) throw new VoiceDownloadError("storage");
    return file.size;
  } catch (error) {
    if (isMissingFileError(error)) return 0;
    throw error;
  }
}

async function requestRest(
  fetch: PinnedFetch,
  { url, size }: ReleaseDownload,
  start: number,
  signal: AbortSignal,
): Promise<PinnedResponse & Required<Pick<PinnedResponse, "body">>> {
  const headers = start > 0 && { headers: { Range: `bytes=${start}-` } };
  const response = await fetch(url, { signal, ...headers }).catch((error) => {
    throw new VoiceDownloadError(error instanceof PinnedHostError ? "host" : "network", error);
  });
  const { status, header, body } = response;
  if (!body) throw new VoiceDownloadError("network");
  const isRest = status === 206;
  const isAsked = !isRest || (start > 0 && header("content-range") === `bytes ${start}-${size - 1}/${size}`);
  const length = header("content-length");
  if (isAsked && (length === null || Number(length) === size - (isRest ? start : 0)))
    return { ...response, body };
  await closeBody(body[Symbol.asyncIterator]());
  throw new VoiceDownloadError("verification");
}

async function closeBody(chunks: AsyncIterator<Uint8Array>): Promise<void> {
  try {
    await chunks.return?.();
  } catch (cause) {
    const error = new Error("Voice download stream could not close", { cause });
    reportMainError(error, { site: "main.voice.stream-close" });
  }
}

async function writeWhole(file: FileHandle, bytes: Uint8Array): Promise<void> {
  for (let at = 0; at < bytes.length; ) {
    const { bytesWritten } = await file.write(bytes, at);
    if (bytesWritten === 0) throw new VoiceDownloadError("storage");
    at += bytesWritten;
  }
}

/** Brings the partial file to the file's size, from where it stopped. Its digest is still to be checked. */
export async function downloadVoiceFile(
  fetch: PinnedFetch,
  file: ReleaseDownload,
  partial: string,
  signal: AbortSignal,
  beforeWrite: () => Promise<void>,
  onProgress: (bytes: number) => void,
): Promise<void> {
  const { size } = file;
  const start = await partialSize(partial);
  if (start === size) return;
  if (start > size) throw new VoiceDownloadError("verification");
  const { status, body } = await requestRest(fetch, file, start, signal);
  const isRest = status === 206;
  const chunks = body[Symbol.asyncIterator]();
  let output: FileHandle | undefined;
  try {
    await beforeWrite();
    await partialSize(partial);
    signal.throwIfAborted();
    const { O_WRONLY, O_CREAT, O_APPEND, O_TRUNC } = constants;
    output = await open(partial, O_WRONLY | O_CREAT | NO_LINKS | (isRest ? O_APPEND : O_TRUNC), 0o600);
    let count = isRest ? start : 0;
    while (true) {
      onProgress(count);
      const next = await chunks.next().catch((error) => {
        throw new VoiceDownloadError("network", error);
      });
      signal.throwIfAborted();
      if (next.done) break;
      if (count + next.value.length > size) throw new VoiceDownloadError("verification");
      await writeWhole(output, next.value);
      count += next.value.length;
    }
    if (count < size) throw new VoiceDownloadError("network");
  } catch (error) {
    await closeBody(chunks);
    throw error;
  } finally {
    await output?.close();
  }
}
