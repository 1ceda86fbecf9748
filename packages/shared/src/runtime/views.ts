import { z } from "zod";
import { DigestSchema } from "../values/digest";

// A view is a file that a coworker wrote, which the Runtime serves to the page: an HTML page, a Markdown note or a
// CSV table. The page asks for views at `/views`; a file is then read at `/views/<capability>/p/<entry>`.

/** The largest text that can be edited, in UTF-8. */
export const MAX_EDIT_BYTES = 2_097_152;
/** The same in Base64, with a byte to spare: the Runtime tells of a text that is too long by that byte. */
export const MAX_EDIT_BASE64 = 4 * Math.ceil((MAX_EDIT_BYTES + 1) / 3);
/** How many views are live at a time. */
export const MAX_LIVE_VIEWS = 2;

const Text = z.string().min(1);

export const EditTextBase64Schema = z
  .string()
  .max(MAX_EDIT_BASE64)
  .regex(/^[A-Za-z0-9+/]*={0,2}$/)
  .refine(({ length }) => length % 4 === 0);

export const ViewsRequestSchema = z.discriminatedUnion("action", [
  /** `root` is the folder that the view may read, `entry` the file's path in it. */
  z.strictObject({ action: z.literal("open"), root: Text, entry: Text }),
  z.strictObject({ action: z.literal("status"), mount_ids: z.array(Text).max(MAX_LIVE_VIEWS) }),
  z.strictObject({ action: z.literal("reload"), mount_id: Text }),
  z.strictObject({ action: z.literal("close"), mount_id: Text }),
  z.strictObject({ action: z.literal("edit_snapshot"), mount_id: Text }),
  z.strictObject({
    action: z.literal("edit_publish"),
    mount_id: Text,
    /** Of the snapshot that the text replaces. */
    version: DigestSchema,
    text_base64: EditTextBase64Schema,
  }),
]);
export type ViewsRequest = z.infer<typeof ViewsRequestSchema>;

export const ViewMountSchema = z.strictObject({
  mount_id: Text,
  entry: Text,
  /** The part of the view's address that nobody can guess. */
  capability: z.string().regex(/^[A-Za-z0-9_-]+$/),
  expires_at: z.iso.datetime(),
  local_origin: z.url(),
});
export type ViewMount = z.infer<typeof ViewMountSchema>;

export const ViewErrorSchema = z.enum([
  "revoked",
  "root_removed",
  "not_found",
  "outside_root",
  "unsupported_type",
  "too_large",
  "read_timeout",
]);
export type ViewError = z.infer<typeof ViewErrorSchema>;

export const ViewsStatusSchema = z.strictObject({
  mounts: z
    .array(
      z.discriminatedUnion("state", [
        /** The revision changes with the file. */
        z.strictObject({ mount_id: Text, state: z.literal("available"), revision: DigestSchema }),
        z.strictObject({ mount_id: Text, state: z.literal("unavailable"), error: ViewErrorSchema }),
      ]),
    )
    .max(MAX_LIVE_VIEWS),
});
export type ViewsStatus = z.infer<typeof ViewsStatusSchema>;

/** What comes with a refusal; a newer Runtime may tell more. */
export const ViewsErrorSchema = z.object({
  code: z.string(),
  details: z.object({ view_error: ViewErrorSchema.optional() }).optional(),
});

export const ViewClosedSchema = z.strictObject({ ok: z.literal(true) });

/** Why a file cannot be edited, or a text not be saved. */
export const EditRefusalSchema = z.enum([
  ...ViewErrorSchema.options,
  "unsupported_encoding",
  "unsupported_line_endings",
  "unsupported_file",
  "changed",
  "publish_failed",
]);
export type EditRefusal = z.infer<typeof EditRefusalSchema>;

export const EditSnapshotSchema = z.strictObject({
  text_base64: EditTextBase64Schema,
  version: DigestSchema,
  bytes: z.int().min(0).max(MAX_EDIT_BYTES),
  line_ending: z.enum(["lf", "crlf", "cr", "none"]),
  /** Whether the text begins with a byte-order mark. */
  bom: z.boolean(),
});
export type EditSnapshot = z.infer<typeof EditSnapshotSchema>;

export const EditSnapshotReplySchema = z.discriminatedUnion("state", [
  z.strictObject({ state: z.literal("ready"), snapshot: EditSnapshotSchema }),
  z.strictObject({ state: z.literal("unavailable"), reason: EditRefusalSchema }),
]);
export type EditSnapshotReply = z.infer<typeof EditSnapshotReplySchema>;

export const EditPublishReplySchema = z.discriminatedUnion("state", [
  /** `written` is false where the file held this very text already. */
  z.strictObject({ state: z.literal("saved"), written: z.boolean(), snapshot: EditSnapshotSchema }),
  z.strictObject({ state: z.literal("refused"), reason: EditRefusalSchema }),
  z.strictObject({
    state: z.literal("unconfirmed"),
    reason: z.enum(["not_durable", "replaced_after_publish", "unknown"]),
  }),
]);
export type EditPublishReply = z.infer<typeof EditPublishReplySchema>;
