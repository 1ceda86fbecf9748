import type { AttachmentRef } from "@mivo/shared/runtime/protocol/attachments";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";

/** Where a file on its way to the Runtime stands. */
export type TransferStage = "preparing" | "uploading" | "reconnecting" | "processing";

export interface TransferControl {
  /** The upload's own: by it a later page can ask what has become of it. */
  readonly id: string;
  /** Tells how far the file has come; `sent` are the bytes that certainly arrived. */
  readonly stage: (stage: TransferStage, sent?: number) => void;
  /** Aborts when nobody wants the file any more. */
  readonly signal: AbortSignal;
}

export type Transfer =
  | { readonly ok: true; readonly attachment: AttachmentRef }
  /** The Runtime said no. */
  | { readonly ok: false; readonly refusal: RuntimeErrorData }
  /** It had waited too long for the rest of the file. */
  | { readonly ok: false; readonly refusal: "expired" };

/** A way for files into the Runtime. */
export interface AttachmentTransport {
  /** The largest file, in bytes. Pictures are made to fit where `anyType` is not set. */
  readonly limit: number;
  /** Takes files that nobody here knows the type of. */
  readonly anyType: boolean;
  /** Rejects where the file cannot be read, and once the signal has aborted. */
  transfer(file: File, mediaType: string, control: TransferControl): Promise<Transfer>;
}
