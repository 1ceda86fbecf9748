import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { NO_ANSWER } from "@mivo/shared/runtime/calling/call-failure";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { attachmentTools } from "@mivo/shared/runtime/protocol/tools/attachments";
import { useCallback, useEffect, useState, useSyncExternalStore } from "react";
import { currentRuntime, useRuntimeClient } from "../../stores/current-runtime";
import { attachmentPreviews, type PreviewRead } from "../../stores/preview-cache";
import { makeImageThumbnail } from "./images";
import { blobOfDataUrl } from "./read-file";

const MISMATCH: RuntimeErrorData = {
  code: "internal_error",
  message: "The attachment read did not match the file",
};

/** A whole picture, as a data URL. */
export async function readPicture(id: string, signal: AbortSignal): Promise<PreviewRead> {
  const runtime = currentRuntime();
  if (!runtime) return { ok: false, error: NO_ANSWER };
  const read = await runtime.call(attachmentTools.attachment_get, { attachment_id: id }, { signal });
  if (!read.ok) return read;
  if (read.data.id !== id) return { ok: false, error: MISMATCH };
  return { ok: true, data: `data:${read.data.media_type};base64,${read.data.data_base64}` };
}

/** What the Runtime made of an upload that still belongs to a draft; null where it does not. */
async function readUploadPreview(
  runtime: RuntimeCaller,
  id: string,
  draft_id: string,
  signal: AbortSignal,
): Promise<PreviewRead | null> {
  const { attachment_selection: selection, attachment_read } = attachmentTools;
  const selected = await runtime.call(selection.read, { draft_id }, { signal });
  const upload = selected.ok
    ? selected.data.selections.findLast(({ attachment_id }) => attachment_id === id)
    : undefined;
  if (!upload) return null;
  const place = { draft_id, upload_id: upload.upload_id };
  const read = await runtime.call(attachment_read.preview, place, { signal });
  if (!read.ok) return read;
  const { media_type, data_base64 } = read.data.preview;
  return media_type
    ? { ok: true, data: `data:${media_type};base64,${data_base64}` }
    : { ok: false, error: MISMATCH };
}

async function readPreview(id: string, draftId: string | null, signal: AbortSignal): Promise<PreviewRead> {
  const runtime = currentRuntime();
  const ofUpload = runtime && draftId !== null ? await readUploadPreview(runtime, id, draftId, signal) : null;
  if (ofUpload) return ofUpload;
  const whole = await readPicture(id, signal);
  if (!whole.ok) return whole;
  const data = await makeImageThumbnail(blobOfDataUrl(whole.data));
  return data === null ? { ok: false, error: MISMATCH } : { ok: true, data };
}

interface AttachmentPreview {
  readonly source: string | undefined;
  readonly status: "loading" | "missing" | "failed" | "ready";
  readonly retry: () => void;
  /** The preview turned out to be no picture. */
  readonly reject: () => void;
}

/** The small picture of an attachment, for as long as a view shows it; it is read when `wanted` and not known yet. */
export function useAttachmentPreview(id: string, draftId: string | null, wanted = true): AttachmentPreview {
  const source = useSyncExternalStore(attachmentPreviews.subscribe, () => attachmentPreviews.get(id));
  const epoch = useSyncExternalStore(attachmentPreviews.subscribe, attachmentPreviews.epoch);
  const runtime = useRuntimeClient();
  const [failure, setFailure] = useState<"missing" | "failed" | null>(null);
  const [tries, setTries] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a clear lets go of every entry.
  useEffect(
    () => (wanted ? attachmentPreviews.retain(id, draftId !== null) : undefined),
    [id, draftId, wanted, epoch],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: the person, or another connection, asks for another try.
  useEffect(() => {
    if (!wanted || !runtime || attachmentPreviews.get(id) !== undefined) return;
    let isCurrent = true;
    setFailure(null);
    const settle = (result: PreviewRead | null) => {
      if (!isCurrent || result?.ok) return;
      setFailure(result?.error.code === "path_not_found" ? "missing" : "failed");
    };
    attachmentPreviews
      .request(id, (signal) => readPreview(id, draftId, signal))
      .then(settle, () => settle(null));
    return () => {
      isCurrent = false;
    };
  }, [id, draftId, wanted, runtime, epoch, tries]);

  const retry = useCallback(() => setTries((count) => count + 1), []);
  const reject = useCallback(() => {
    attachmentPreviews.reject(id);
    setFailure("failed");
  }, [id]);
  return { source, status: source ? "ready" : (failure ?? "loading"), retry, reject };
}
