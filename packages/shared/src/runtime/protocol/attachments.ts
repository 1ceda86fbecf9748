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
/** The largest file that is sent piece by piece. */
export const ATTACHMENT_UPLOAD_MAX_BYTES = 104_857_600;
export const ATTACHMENT_CHUNK_BYTES = 1_048_576;
/** What the digest of an upload's request begins with. */
export const ATTACHMENT_MANIFEST_START = "mivo-upload/1\0";
/** The largest preview, in decoded bytes. */
export const ATTACHMENT_PREVIEW_MAX_BYTES = 65_536;
export const ATTACHMENT_PREVIEW_SIDE = 256;
/** AI apps make pictures smaller whose longer side has more pixels. */
export const ATTACHMENT_IMAGE_SIDE = 1568;
/** The largest picture that AI apps take. */
export const ATTACHMENT_IMAGE_MAX_BYTES = 5_242_880;

/** How many characters this many bytes take. */
export const base64Length = (bytes: number): number => 4 * Math.ceil(bytes / 3);

export const AttachmentKindSchema = z.enum(["image", "document"]);
export type AttachmentKind = z.infer<typeof AttachmentKindSchema>;

/** What `attachment_put` and `attachment_get` answer. */
export const AttachmentRefSchema = z.object({
  id: AttachmentIdSchema,
  kind: AttachmentKindSchema,
  media_type: z.string(),
});
export type AttachmentRef = z.infer<typeof AttachmentRefSchema>;

/** The attachment that an upload became. */
export const UploadReceiptSchema = z.strictObject({
  attachment_id: AttachmentIdSchema,
  kind: AttachmentKindSchema,
});

/** What each step of `attachment_upload` answers. */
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

/** The formats in which pictures are kept, whatever they were uploaded as. */
export const ImageMediaTypeSchema = z.enum(["image/jpeg", "image/png", "image/webp", "image/gif"]);
export type ImageMediaType = z.infer<typeof ImageMediaTypeSchema>;

/** What `attachment_get` answers: a whole picture. */
export const AttachmentImageSchema = AttachmentRefSchema.extend({
  kind: z.literal("image"),
  media_type: ImageMediaTypeSchema,
  data_base64: z.base64().min(1).max(base64Length(IMAGE_INLINE_MAX_BYTES)),
});

/** What `attachment_read` answers to the action "metadata". */
export const AttachmentMetadataSchema = z.object({
  metadata: z.object({
    attachment: z.discriminatedUnion("kind", [
      z.object({
        id: AttachmentIdSchema,
        kind: z.literal("image"),
        media_type: ImageMediaTypeSchema,
        bytes: z.int().min(1).max(ATTACHMENT_IMAGE_MAX_BYTES),
      }),
      z.object({ id: AttachmentIdSchema, kind: z.literal("document"), media_type: z.string() }),
    ]),
  }),
});

/** What `attachment_read` answers to the action "preview"; a document has none. */
export const AttachmentPreviewSchema = z.object({
  preview: z.object({
    media_type: z.literal("image/jpeg").nullable(),
    data_base64: z.base64().max(base64Length(ATTACHMENT_PREVIEW_MAX_BYTES)),
  }),
});

/** What `attachment_read` answers to the action "chunk": a part of a picture. */
export const AttachmentChunkSchema = z.object({
  chunk: z.object({
    offset: z.int().min(0),
    total: z.int().min(0),
    data_base64: z.base64().max(base64Length(ATTACHMENT_CHUNK_BYTES)),
  }),
});

/** An attachment that a draft has selected. */
export const AttachmentSelectionSchema = z.strictObject({
  attachment_id: AttachmentIdSchema,
  upload_id: z.uuid(),
});
export type AttachmentSelection = z.infer<typeof AttachmentSelectionSchema>;

/** What `attachment_selection` answers. */
export const AttachmentSelectionsSchema = z.strictObject({ selections: z.array(AttachmentSelectionSchema) });
export type AttachmentSelections = z.infer<typeof AttachmentSelectionsSchema>;
