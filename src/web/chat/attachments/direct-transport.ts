import { NO_ANSWER } from "@mivo/shared/runtime/calling/call-failure";
import { IMAGE_INLINE_MAX_BYTES } from "@mivo/shared/runtime/protocol/attachments";
import { attachmentTools } from "@mivo/shared/runtime/protocol/tools/attachments";
import { currentRuntime } from "../../stores/current-runtime";
import { shrinkImage } from "./images";
import { base64Of, readFileAsDataUrl } from "./read-file";
import type { AttachmentTransport } from "./transport";

/** Sends a file whole, in one request; a picture that is too large for that is made smaller first. */
export const directAttachmentTransport: AttachmentTransport = {
  limit: IMAGE_INLINE_MAX_BYTES,
  anyType: false,
  async transfer(file, mediaType, { stage, signal }) {
    const isPicture = mediaType.startsWith("image/");
    const data = await (isPicture ? shrinkImage(file, mediaType) : readFileAsDataUrl(file));
    signal.throwIfAborted();
    stage("uploading");
    const runtime = currentRuntime();
    if (!runtime) return { ok: false, refusal: NO_ANSWER };
    const [, preparedType = mediaType] = /^data:(image\/[^;]+);/.exec(data) ?? [];
    const result = await runtime.call(attachmentTools.attachment_put, {
      name: file.name,
      media_type: isPicture ? preparedType : mediaType,
      data_base64: base64Of(data),
    });
    return result.ok ? { ok: true, attachment: result.data } : { ok: false, refusal: result.error };
  },
};
