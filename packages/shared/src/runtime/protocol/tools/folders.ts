import { z } from "zod";
import { IdSchema } from "../../../records/envelope";
import { DigestSchema } from "../../../values/digest";
import { SessionIdSchema } from "../ids";
import { defineTools, type ToolOutput } from "./define";

export const FolderRowSchema = z.object({ name: z.string(), path: z.string(), allowed: z.boolean() });
export type FolderRow = z.infer<typeof FolderRowSchema>;

/** `folders_list` */
export const FoldersListOutputSchema = z.object({
  /** Null for the top level. */
  path: z.string().nullable(),
  folders: z.array(FolderRowSchema).readonly(),
});

/** A folder in which earlier sessions ran, offered as a new project. */
export const ProjectCandidateSchema = z.strictObject({
  path: z.string(),
  harnesses: z.array(z.string().min(1)).readonly(),
  last_used_at: z.iso.datetime({ offset: true }),
  session_count: z.int().min(0),
});
export type ProjectCandidate = z.infer<typeof ProjectCandidateSchema>;

/** `runtime_admin` with the action "project_candidates" */
export const ProjectCandidatesOutputSchema = z.strictObject({
  candidates: z.array(ProjectCandidateSchema).readonly(),
});

const coworker = { coworker_id: IdSchema };
const coworkerFolder = () => z.strictObject({ folder: z.string().min(1) });

export const folderTools = defineTools({
  prepare_chat: {
    input: () => z.object({ key: z.uuid() }),
    output: () => z.object({ chat_id: z.string(), folder: z.string() }),
  },
  chat_scratch: {
    input: () => z.object({ action: z.enum(["list", "verify"]), chat_id: SessionIdSchema.optional() }),
    output: () =>
      z.object({
        allocations: z.array(
          z.object({
            chat_id: SessionIdSchema,
            folder: z.string(),
            /** The chat has not begun yet. */
            pending: z.boolean(),
          }),
        ),
      }),
  },
  prepare_coworker_folder: {
    input: () => z.object(coworker),
    output: coworkerFolder,
    refusalsThatAnswer: ["path_not_found", "forbidden"],
  },
  resolve_coworker_folder: {
    input: () => z.object(coworker),
    output: coworkerFolder,
    refusalsThatAnswer: ["path_not_found"],
  },
  workspace_skills: {
    input: () => z.object({ ...coworker, cwd: z.string().min(1) }),
    /** Null where the Runtime names none itself. */
    output: () => z.strictObject({ skill_dirs: z.array(z.string()).nullable() }),
  },
  workspace_inspect: {
    input: () =>
      z.object({
        sync_provider: z
          .discriminatedUnion("kind", [
            z.object({ kind: z.literal("reservation"), chat_id: SessionIdSchema, key: z.uuid() }),
            z.object({ kind: z.literal("schedule"), task_id: IdSchema, project_id: IdSchema.optional() }),
          ])
          .optional(),
        workspace: z.object({ kind: z.enum(["chat", "project"]), id: IdSchema }).optional(),
        sync_conflicts: z.literal(true).optional(),
      }),
    output: () =>
      z.object({
        provider: z.enum(["onedrive", "icloud"]).nullable(),
        conflicts: z.array(z.string()).optional(),
      }),
    refusalsThatAnswer: ["path_not_found"],
  },
  workspace_grant: {
    input: () =>
      z.object({
        source: z.enum(["picker", "documents", "coworkers"]),
        folder: z.string().regex(/^[^\0]{1,32768}$/),
        /** Milliseconds since the epoch. */
        at: z.int().min(0),
        proof: DigestSchema,
      }),
    output: () =>
      z.strictObject({
        folder: z.string(),
        /** Whether the Runtime's list of folders is another one now. */
        changed: z.boolean(),
      }),
  },
  folders_list: {
    input: () => z.object({ path: z.string().min(1).max(4096).optional() }),
    output: () => FoldersListOutputSchema,
  },
  runtime_admin: {
    project_candidates: { input: () => z.object({}), output: () => ProjectCandidatesOutputSchema },
    /** Whether a folder lies on another computer. */
    network_folder: {
      input: () => z.object({ folder: z.string().min(1) }),
      output: () => z.object({ network: z.boolean() }),
    },
  },
});

export type ChatFolder = ToolOutput<typeof folderTools.prepare_chat>;
export type SyncProvider = ToolOutput<typeof folderTools.workspace_inspect>["provider"];
