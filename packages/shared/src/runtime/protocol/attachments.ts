import { z } from "zod";
import { AttachmentIdSchema } from "./ids";

/** The files that the Runtime takes as attachments: media type by lower-case file name extension. */
export const ATTACHMENT_MEDIA_TYPES = {
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  png: "image/png",
  webp: "image/webp",
  gif: "image/gif",
  heic: "image/heic",
  pdf: "application/pdf",
  docx: "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
  xlsx: "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
  pptx: "application/vnd.openxmlformats-officedocument.presentationml.presentation",
} as const;

/** For file pickers; some systems do not know the media types of the last four extensions. */
export const ATTACHMENT_ACCEPT = `${Object.values(ATTACHMENT_MEDIA_TYPES).join(",")},.heic,.docx,.xlsx,.pptx`;

/** The largest decoded image that is sent whole; larger ones are made smaller first. */
export const IMAGE_INLINE_MAX_BYTES = 3 * 2_094_848;

export const AttachmentKindSchema = z.enum(["image", "document"]);
export type AttachmentKind = z.infer<typeof AttachmentKindSchema>;

/** What `attachment_put` and `attachment_get` answer. Plain. */
export const AttachmentRefSchema = z.object({
  id: AttachmentIdSchema,
  kind: AttachmentKindSchema,
  media_type: z.string(),
});
export type AttachmentRef = z.infer<typeof AttachmentRefSchema>;

/** The attachment that an upload became. Strict. */
export const UploadReceiptSchema = z.strictObject({
  attachment_id: AttachmentIdSchema,
  kind: AttachmentKindSchema,
});
export type UploadReceipt = z.infer<typeof UploadReceiptSchema>;

/** What each step of `attachment_upload` answers. Strict. */
export const UploadStatusSchema = z.strictObject({
  id: z.uuid(),
  state: z.enum(["receiving", "processing", "committed", "canceled", "expired", "failed"]),
  /** The bytes received so far. */
  offset: z.int().min(0),
  /** The size announced for the file. */
  total: z.int().min(0),
  /** Set once the upload is committed. */
  result: UploadReceiptSchema.nullable(),
});
export type UploadStatus = z.infer<typeof UploadStatusSchema>;

/** What `attachment_read` answers to the action "metadata". Plain. */
export const UploadedMetadataSchema = z.object({
  metadata: z.object({
    attachment: z.object({ id: AttachmentIdSchema, media_type: z.string(), kind: AttachmentKindSchema }),
  }),
});
export type UploadedMetadata = z.infer<typeof UploadedMetadataSchema>;

/** An attachment that a draft has selected. Strict. */
export const AttachmentSelectionSchema = z.strictObject({
  attachment_id: AttachmentIdSchema,
  upload_id: z.uuid(),
});
export type AttachmentSelection = z.infer<typeof AttachmentSelectionSchema>;

/** What `attachment_selection` answers. Strict. */
export const AttachmentSelectionsSchema = z.strictObject({ selections: z.array(AttachmentSelectionSchema) });
export type AttachmentSelections = z.infer<typeof AttachmentSelectionsSchema>;
