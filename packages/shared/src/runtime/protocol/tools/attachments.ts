import { z } from "zod";
import { StoppedUploadSourceSchema } from "../../../records/attachment";
import { DigestSchema } from "../../../values/digest";
import {
  ATTACHMENT_CHUNK_BYTES,
  ATTACHMENT_UPLOAD_MAX_BYTES,
  AttachmentChunkSchema,
  AttachmentImageSchema,
  AttachmentMetadataSchema,
  AttachmentPreviewSchema,
  AttachmentRefSchema,
  AttachmentSelectionSchema,
  AttachmentSelectionsSchema,
  base64Length,
  IMAGE_INLINE_MAX_BYTES,
  UploadStatusSchema,
} from "../attachments";
import { AttachmentIdSchema } from "../ids";
import { defineTools } from "./define";
import { AppScopeSchema } from "./scope";

const file = () => ({ name: z.string().min(1).max(512), media_type: z.string().min(1).max(255) });
const base64 = (bytes: number) => z.base64().max(base64Length(bytes));

/** The composer that a file is meant for. */
const draft = () => ({ draft_id: z.string().min(1).max(512), app_scope: AppScopeSchema.optional() });
const upload = () => ({ ...draft(), upload_id: z.uuid() });

const uploadStep = { output: () => UploadStatusSchema, accountScope: "start" } as const;
const read = { accountScope: "start", retryableRead: true } as const;
const selection = { output: () => AttachmentSelectionsSchema, accountScope: "start" } as const;

export const attachmentTools = defineTools({
  attachment_put: {
    input: () => z.object({ ...file(), data_base64: base64(IMAGE_INLINE_MAX_BYTES) }),
    output: () => AttachmentRefSchema,
  },
  attachment_get: {
    input: () => z.object({ attachment_id: AttachmentIdSchema }),
    output: () => AttachmentImageSchema,
    retryableRead: true,
  },
  /** A file that arrives piece by piece, and goes on arriving after a lost connection. */
  attachment_upload: {
    begin: {
      input: () =>
        z.object({
          ...draft(),
          ...file(),
          /** The same one repeats the call. */
          operation_id: z.uuid(),
          bytes: z.int().min(0).max(ATTACHMENT_UPLOAD_MAX_BYTES),
        }),
      ...uploadStep,
    },
    chunk: {
      input: () =>
        z.object({
          ...upload(),
          offset: z.int().min(0),
          index: z.int().min(0),
          length: z.int().min(1).max(ATTACHMENT_CHUNK_BYTES),
          sha256: DigestSchema,
          data_base64: base64(ATTACHMENT_CHUNK_BYTES),
        }),
      ...uploadStep,
    },
    status: { input: () => z.object(upload()), ...uploadStep },
    complete: { input: () => z.object({ ...upload(), manifest_sha256: DigestSchema }), ...uploadStep },
    cancel: { input: () => z.object(upload()), ...uploadStep },
    /** Whoever began it is gone: a file that has arrived whole is kept, and any other is given up. */
    finish: { input: () => z.object({ ...draft(), operation_id: z.uuid() }), ...uploadStep },
  },
  /** What an upload became. */
  attachment_read: {
    metadata: { input: () => z.object(upload()), output: () => AttachmentMetadataSchema, ...read },
    preview: { input: () => z.object(upload()), output: () => AttachmentPreviewSchema, ...read },
    chunk: {
      input: () =>
        z.object({
          ...upload(),
          offset: z.int().min(0),
          length: z.int().min(1).max(ATTACHMENT_CHUNK_BYTES),
        }),
      output: () => AttachmentChunkSchema,
      ...read,
    },
  },
  /** The uploads that belong to a draft. */
  attachment_selection: {
    read: { input: () => z.object(draft()), ...selection },
    select: { input: () => z.object({ ...draft(), selection: AttachmentSelectionSchema }), ...selection },
    /** Gives a draft the files of a message that was stopped. */
    restore_stopped: {
      input: () =>
        z.object({
          ...draft(),
          source: StoppedUploadSourceSchema,
          attachment_ids: z.array(AttachmentIdSchema).min(1).max(256),
        }),
      ...selection,
    },
  },
});
