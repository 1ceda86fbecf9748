/*
 * Completes a partly downloaded file by requesting the bytes it still lacks, or by writing it anew
 * when the server sends the whole file. The partial file's length is the starting point, so an
 * attempt that breaks off leaves its bytes for the next one. Failures recognized here are thrown
 * as the caller's DownloadError subclass; file system errors and aborts pass through as they are,
 * and downloadFailureOf sorts them afterwards.
 */
import { constants } from "node:fs";
import { type FileHandle, lstat, open, statfs } from "node:fs/promises";
import type { DownloadFailure } from "@mivo/shared/values/download-failure";
import { errorCode, isMissingFileError } from "../process/errors";
import { type PinnedFetch, PinnedHostError, type PinnedResponse } from "./pinned-download";

// Speech takes files of hundreds of megabytes: a download goes on where the one before it stopped.

/** A download that failed, with what the person is told of it. */
export abstract class DownloadError extends Error {
  readonly kind: DownloadFailure;

  constructor(what: string, kind: DownloadFailure, cause?: unknown) {
    super(`${what} download: ${kind}`, { cause });
    this.kind = kind;
  }
}

/**
 * A subclass fills in what is being downloaded, so the functions here need to pass only the kind
 * and the cause.
 */
type DownloadErrorClass = new (kind: DownloadFailure, cause?: unknown) => DownloadError;

export function downloadFailureOf(error: unknown): DownloadFailure {
  if (error instanceof DownloadError) return error.kind;
  return errorCode(error) === "ENOSPC" ? "space" : "storage";
}

/** Never opens what a link leads to. */
export const NO_LINKS = constants.O_NOFOLLOW ?? 0;

/** Bytes of a file that is still being downloaded. */
export async function partialSize(partial: string, Failed: DownloadErrorClass): Promise<number> {
  try {
    // lstat looks at a link itself, so a link in this place fails the isFile check.
    const file = await lstat(partial);
    if (!file.isFile()) throw new Failed("storage");
    return file.size;
  } catch (error) {
    // A missing file counts as 0 bytes, which lets a first download take the same path as a
    // resumed one.
    if (isMissingFileError(error)) return 0;
    throw error;
  }
}

export async function availableBytes(folder: string): Promise<number> {
  const { bavail, bsize } = await statfs(folder);
  return bavail * bsize;
}

interface ResumedDownload {
  readonly fetch: PinnedFetch;
  readonly file: { readonly url: string; readonly size: number };
  readonly partial: string;
  readonly signal: AbortSignal;
  readonly Failed: DownloadErrorClass;
  /** Looks once more whether the partial file may be written. */
  readonly beforeWrite?: () => Promise<void>;
  readonly onProgress: (bytes: number) => void;
  readonly onCloseFailure?: (cause: unknown) => void;
}

type Answered = PinnedResponse & Required<Pick<PinnedResponse, "body">>;

async function requestRest({ fetch, file, signal, Failed }: ResumedDownload, start: number) {
  // At 0 this is false, and spreading false adds nothing; at 400 it asks for "bytes=400-".
  const headers = start > 0 && { headers: { Range: `bytes=${start}-` } };
  const response = await fetch(file.url, { signal, ...headers }).catch((error) => {
    throw new Failed(error instanceof PinnedHostError ? "host" : "network", error);
  });
  if (!response.body) throw new Failed("network");
  return response as Answered;
}

/** Whether the answer is the file, or just the part of it that was asked for. */
function isExpected({ status, header }: Answered, size: number, start: number): boolean {
  const isRest = status === 206;
  // With size 1000 and start 400 only "bytes 400-999/1000" will do; a partial answer to a request
  // without a range is refused.
  if (isRest && (start === 0 || header("content-range") !== `bytes ${start}-${size - 1}/${size}`))
    return false;
  const length = header("content-length");
  // In that example a 206 must announce 600 bytes and a full answer 1000. A missing length passes,
  // because resumeDownload counts the bytes itself.
  return length === null || Number(length) === size - (isRest ? start : 0);
}

async function writeWhole(file: FileHandle, bytes: Uint8Array, Failed: DownloadErrorClass): Promise<void> {
  for (let at = 0; at < bytes.length; ) {
    // A write may take fewer bytes than it was given, so the loop goes on from there; without the
    // check for 0 it could spin forever.
    const { bytesWritten } = await file.write(bytes, at);
    if (bytesWritten === 0) throw new Failed("storage");
    at += bytesWritten;
  }
}

/** Brings the partial file to the file's size. Its digest is still to be checked. */
export async function resumeDownload(download: ResumedDownload): Promise<void> {
  const { file, partial, signal, Failed, beforeWrite, onProgress, onCloseFailure } = download;
  const { size } = file;
  const start = await partialSize(partial, Failed);
  if (start === size) return;
  if (start > size) throw new Failed("verification");
  const response = await requestRest(download, start);
  // Taken before the answer is checked, so that the catch below can also close the body of a
  // refused answer.
  const chunks = response.body[Symbol.asyncIterator]();
  let output: FileHandle | undefined;
  try {
    if (!isExpected(response, size, start)) throw new Failed("verification");
    await beforeWrite?.();
    // Only the check matters here, not the size: something other than a plain file may have
    // appeared during the request.
    await partialSize(partial, Failed);
    signal.throwIfAborted();
    const { O_WRONLY, O_CREAT, O_APPEND, O_TRUNC } = constants;
    const isRest = response.status === 206;
    // A full answer empties the file first, since appending it would put the start of the file in
    // twice.
    output = await open(partial, O_WRONLY | O_CREAT | NO_LINKS | (isRest ? O_APPEND : O_TRUNC), 0o600);
    let count = isRest ? start : 0;
    while (true) {
      onProgress(count);
      const next = await chunks.next().catch((error) => {
        throw new Failed("network", error);
      });
      signal.throwIfAborted();
      if (next.done) break;
      // Checked before writing, so the chunks written here cannot take the count past the expected
      // size.
      if (count + next.value.length > size) throw new Failed("verification");
      await writeWhole(output, next.value, Failed);
      count += next.value.length;
    }
    if (count < size) throw new Failed("network");
  } catch (error) {
    // A failure to close goes to its own handler and does not hide the error that ended the
    // download.
    await chunks.return?.().catch(onCloseFailure ?? (() => {}));
    throw error;
  } finally {
    await output?.close();
  }
}
