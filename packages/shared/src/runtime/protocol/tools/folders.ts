import { z } from "zod";
import { IdSchema } from "../../../records/envelope";
import { SessionIdSchema } from "../ids";
import { FoldersListOutputSchema, ProjectCandidatesOutputSchema } from "../tools";
import { defineTools, type ToolOutput } from "./define";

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
        proof: z.string().regex(/^[0-9a-f]{64}$/),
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
