import type { DownloadFailure } from "@mivo/shared/values/download-failure";
import type { PinnedFetch } from "../files/pinned-download";
import { DownloadError, resumeDownload } from "../files/resumed-download";
import { reportMainError } from "../process/errors";
import type { ReleaseDownload } from "./release";

export class VoiceDownloadError extends DownloadError {
  override readonly name = "VoiceDownloadError";

  constructor(kind: DownloadFailure, cause?: unknown) {
    super("Voice", kind, cause);
  }
}

/** Brings the partial file to the file's size, from where it stopped. Its digest is still to be checked. */
export const downloadVoiceFile = (
  fetch: PinnedFetch,
  file: ReleaseDownload,
  partial: string,
  signal: AbortSignal,
  beforeWrite: () => Promise<void>,
  onProgress: (bytes: number) => void,
): Promise<void> =>
  resumeDownload({
    fetch,
    file,
    partial,
    signal,
    beforeWrite,
    onProgress,
    Failed: VoiceDownloadError,
    onCloseFailure(cause) {
      const error = new Error("Voice download stream could not close", { cause });
      reportMainError(error, { site: "main.voice.stream-close" });
    },
  });
