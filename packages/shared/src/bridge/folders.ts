import { z } from "zod";

// Folders and files on the person's computer. All objects here are strict.

export const FolderPathSchema = z.string().min(1);

/** `reported` tells the page that the main process reported the failure already. */
const refusal = <const Errors extends readonly [string, ...string[]]>(errors: Errors) =>
  z.strictObject({ ok: z.literal(false), error: z.enum(errors), reported: z.boolean().optional() });

/** null when the person closed the picker. */
export const FolderReplySchema = z
  .union([
    z.strictObject({ path: FolderPathSchema, fileCount: z.int().nonnegative() }),
    refusal(["unreadable", "not_folder", "invalid"]),
  ])
  .nullable();
export type FolderReply = z.infer<typeof FolderReplySchema>;

export const OpenFolderReplySchema = z.discriminatedUnion("ok", [
  z.strictObject({ ok: z.literal(true) }),
  refusal(["refused", "failed", "invalid"]),
]);
export type OpenFolderReply = z.infer<typeof OpenFolderReplySchema>;

const LocalPath = z.string().regex(/^[^\0]+$/);

/** A path named in a chat, and the folder from which it counts when it is relative. */
export const LocalPathRequestSchema = z.strictObject({ path: LocalPath, cwd: LocalPath.optional() });

export const LocalPathReplySchema = z.strictObject({ ok: z.boolean() });
export type LocalPathReply = z.infer<typeof LocalPathReplySchema>;

/** null when the person closed the picker. */
export const PickDocumentsReplySchema = z
  .discriminatedUnion("ok", [
    z.strictObject({
      ok: z.literal(true),
      documents: z
        .array(z.strictObject({ path: FolderPathSchema, kind: z.enum(["file", "folder"]) }))
        .nonempty(),
    }),
    z.strictObject({ ok: z.literal(false), error: z.enum(["unreadable", "invalid"]) }),
  ])
  .nullable();
export type PickDocumentsReply = z.infer<typeof PickDocumentsReplySchema>;

export const DocumentsFolderReplySchema = z.discriminatedUnion("ok", [
  z.strictObject({ ok: z.literal(true), folder: FolderPathSchema }),
  z.strictObject({ ok: z.literal(false), error: z.literal("unavailable") }),
]);
export type DocumentsFolderReply = z.infer<typeof DocumentsFolderReplySchema>;
