/*
 * Checks how attachment schemas treat a valid value and one undeclared field, and pins the accept
 * list for file pickers. The samples build on one another: the upload status holds the receipt,
 * and the list of selections holds the selection.
 */
import { expect, it } from "vitest";
import type { z } from "zod";
import {
  ATTACHMENT_ACCEPT,
  AttachmentMetadataSchema,
  AttachmentRefSchema,
  AttachmentSelectionSchema,
  AttachmentSelectionsSchema,
  UploadReceiptSchema,
  UploadStatusSchema,
} from "./attachments";

const id = "att_0199f2a0-0000-7000-8000-000000000001";
const uuid = "2b0f6c1e-6a3c-4d8e-9a41-3f6f0c1d2e3f";
const receipt = { attachment_id: id, kind: "image" };
const ref = { id, kind: "document", media_type: "application/pdf" };
const selection = { attachment_id: id, upload_id: uuid };

const shapes: readonly [
  name: string,
  unknownFields: "refused" | "dropped",
  schema: z.ZodType,
  value: object,
][] = [
  ["AttachmentRefSchema", "dropped", AttachmentRefSchema, ref],
  ["UploadReceiptSchema", "refused", UploadReceiptSchema, receipt],
  [
    "UploadStatusSchema",
    "refused",
    UploadStatusSchema,
    { id: uuid, state: "committed", offset: 5, total: 5, result: receipt },
  ],
  ["AttachmentMetadataSchema", "dropped", AttachmentMetadataSchema, { metadata: { attachment: ref } }],
  ["AttachmentSelectionSchema", "refused", AttachmentSelectionSchema, selection],
  ["AttachmentSelectionsSchema", "refused", AttachmentSelectionsSchema, { selections: [selection] }],
];

it.each(shapes)("%s: an unknown field is %s", (_name, unknownFields, schema, value) => {
  expect(schema.parse(value)).toEqual(value);
  // The extra field is added at the top level only, so nested objects, such as the receipt in an
  // upload status, are not tried with one.
  const read = schema.safeParse({ ...value, extra: 1 });
  // Folds both outcomes into one value: the parsed data, or the word refused. Dropped thus means
  // that parsing succeeds and gives back the original without extra.
  expect(read.success ? read.data : "refused").toEqual(unknownFields === "dropped" ? value : "refused");
});

it("offers file pickers the media types and the extensions that some systems do not map", () => {
  // The type image/jpeg stands twice because jpg and jpeg both map to it and the values are joined
  // without removing duplicates.
  expect(ATTACHMENT_ACCEPT).toBe(
    "image/jpeg,image/jpeg,image/png,image/webp,image/gif,image/heic,application/pdf,application/vnd.openxmlformats-officedocument.wordprocessingml.document,application/vnd.openxmlformats-officedocument.spreadsheetml.sheet,application/vnd.openxmlformats-officedocument.presentationml.presentation,.heic,.docx,.xlsx,.pptx",
  );
});
