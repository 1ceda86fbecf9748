import { readdirSync, realpathSync } from "node:fs";
import { homedir } from "node:os";
import { basename, isAbsolute, join, relative } from "node:path";
import { IdSchema } from "@mivo/shared/records/envelope";
import { TrainedTaskSchema } from "@mivo/shared/records/trained-task";
import { newUuidV7, SessionIdSchema } from "@mivo/shared/runtime/protocol/ids";
import type { FolderRow } from "@mivo/shared/runtime/protocol/tools";
import { z } from "zod";
import type { RuntimeContext } from "../context";
import { isGrantProven } from "../folders/grant-proof";
import {
  chatFolders,
  findCoworkerFolder,
  isFolder,
  makeChatFolder,
  makeCoworkerFolder,
  skillFolders,
} from "../folders/own-folders";
import { syncConflicts, syncProviderOf } from "../folders/sync-folders";
import { refuse } from "../refusal";
import { defineTool } from "./tool";

const CoworkerSchema = z.object({ coworker_id: IdSchema });
const CHAT_KEYS = "_chat_keys";

export const prepareChat = defineTool({
  name: "prepare_chat",
  description: "Make the folder of a chat that is about to start; the same key gives the same chat",
  audience: "app",
  input: z.object({ key: z.uuid() }),
  run({ key }, { context: { directory, records, now } }) {
    const known = SessionIdSchema.safeParse(records.get(CHAT_KEYS, key)?.value).data;
    const chat_id = known ?? `ses_${newUuidV7(now())}`;
    const folder = makeChatFolder(directory, chat_id);
    if (known === undefined) records.put(CHAT_KEYS, key, chat_id);
    return { chat_id, folder };
  },
});

export const chatScratch = defineTool({
  name: "chat_scratch",
  description: "The folders of chats outside projects",
  audience: "app",
  input: z.object({ action: z.enum(["list", "verify"]), chat_id: SessionIdSchema.optional() }),
  run({ action, chat_id }, { context: { directory, sessions } }) {
    const allocations = chatFolders(directory)
      .filter((chat) => action === "list" || chat.chat_id === chat_id)
      .map((chat) => ({ ...chat, pending: sessions.status(chat.chat_id) === null }));
    return { allocations };
  },
});

export const prepareCoworkerFolder = defineTool({
  name: "prepare_coworker_folder",
  description: "The folder of a coworker, made if need be",
  audience: "app",
  input: CoworkerSchema,
  run({ coworker_id }, { context: { directory, records } }) {
    if (!records.get("coworkers", coworker_id))
      refuse("forbidden", "There is no such coworker", { coworker_id });
    return { folder: makeCoworkerFolder(directory, coworker_id) };
  },
});

export const resolveCoworkerFolder = defineTool({
  name: "resolve_coworker_folder",
  description: "The folder of a coworker, if there is one",
  audience: "app",
  input: CoworkerSchema,
  run: ({ coworker_id }, { context }) => ({ folder: findCoworkerFolder(context.directory, coworker_id) }),
});

export const workspaceSkills = defineTool({
  name: "workspace_skills",
  description: "The folders of the skills that a coworker brings to a chat",
  audience: "app",
  input: CoworkerSchema.extend({ cwd: z.string().min(1) }),
  run({ coworker_id, cwd }, { context }) {
    if (!isFolder(cwd)) refuse("path_not_found", "The folder does not exist", { reason: "launch_cwd" });
    if (!context.workFolders.allows(cwd))
      refuse("cwd_not_allowed", "The person has not chosen this folder", { cwd, reason: "launch_cwd" });
    return { skill_dirs: skillFolders(context.directory, coworker_id) };
  },
});

const FolderValueSchema = z.object({ folder: z.string().min(1) });

/** The folder that a project or a chat names in its record. */
export function recordedFolder(
  { records, workFolders }: RuntimeContext,
  collection: "projects" | "chats",
  id: string,
): string {
  const { data } = FolderValueSchema.safeParse(records.get(collection, id)?.value);
  if (!data || !isFolder(data.folder)) refuse("path_not_found", "The folder does not exist", { id });
  // Whoever writes records has not chosen the folders in them.
  if (!workFolders.allows(data.folder)) refuse("forbidden", "The person has not chosen this folder", { id });
  return data.folder;
}

export const workspaceInspect = defineTool({
  name: "workspace_inspect",
  description:
    "Which service keeps a folder in step with other computers, and the conflicts it has left there",
  audience: "app",
  input: z.object({
    sync_provider: z
      .discriminatedUnion("kind", [
        z.object({ kind: z.literal("reservation"), chat_id: SessionIdSchema, key: z.uuid() }),
        z.object({ kind: z.literal("schedule"), task_id: IdSchema, project_id: IdSchema.optional() }),
      ])
      .optional(),
    workspace: z.object({ kind: z.enum(["chat", "project"]), id: IdSchema }).optional(),
    sync_conflicts: z.literal(true).optional(),
  }),
  async run({ sync_provider: asked, workspace, sync_conflicts }, { context }) {
    if (workspace && sync_conflicts) {
      const folder = recordedFolder(context, workspace.kind === "chat" ? "chats" : "projects", workspace.id);
      const provider = syncProviderOf(folder);
      return { provider, conflicts: provider === null ? [] : await syncConflicts(folder, provider) };
    }
    if (!asked) refuse("invalid_params", "Nothing to inspect was named", { field: "sync_provider" });
    if (asked.kind === "reservation") {
      const chat = chatFolders(context.directory).find(({ chat_id }) => chat_id === asked.chat_id);
      return {
        provider: syncProviderOf(chat?.folder ?? refuse("path_not_found", "The folder does not exist")),
      };
    }
    if (asked.project_id !== undefined) {
      return { provider: syncProviderOf(recordedFolder(context, "projects", asked.project_id)) };
    }
    const task = TrainedTaskSchema.safeParse(context.records.get("trained_tasks", asked.task_id)?.value);
    const folder = task.data?.schedules.find(({ project_id }) => project_id === null)?.folder;
    if (folder === undefined || !isFolder(folder)) refuse("path_not_found", "The folder does not exist");
    return { provider: syncProviderOf(folder) };
  },
});

export const workspaceGrant = defineTool({
  name: "workspace_grant",
  description: "Let coworkers work in a folder that the person has just chosen on this computer",
  audience: "app",
  input: z.object({
    source: z.enum(["picker", "documents", "coworkers"]),
    folder: z.string().regex(/^[^\0]{1,32768}$/),
    at: z.int().min(0),
    proof: z.string().regex(/^[0-9a-f]{64}$/),
  }),
  run(grant, { context: { directory, workFolders, now } }) {
    const { folder } = grant;
    if (!isGrantProven(directory, grant, now())) refuse("forbidden", "Nobody has chosen this folder");
    if (!isAbsolute(folder) || !isFolder(folder)) refuse("path_not_found", "The folder does not exist");
    // A link could lead elsewhere tomorrow.
    if (relative(folder, realpathSync(folder)) !== "") refuse("forbidden", "The folder is a link");
    return { folder, changed: workFolders.choose(folder) };
  },
});

export const foldersList = defineTool({
  name: "folders_list",
  description: "The folders in a folder of this computer; without a path, the places to begin at",
  audience: "app",
  input: z.object({ path: z.string().min(1).max(4096).optional() }),
  run({ path }, { context: { workFolders } }) {
    const toRow = (folder: string): FolderRow => ({
      name: basename(folder) || folder,
      path: folder,
      allowed: workFolders.allows(folder),
    });
    if (path === undefined) {
      const places = ["", "Desktop", "Documents", "Downloads"].map((name) => join(homedir(), name));
      const folders = new Set([...places, ...workFolders.chosen()]);
      return { path: null, folders: [...folders].filter(isFolder).map(toRow) };
    }
    if (!isAbsolute(path) || !isFolder(path)) refuse("path_not_found", "The folder does not exist");
    try {
      const names = readdirSync(path).filter((name) => !name.startsWith("."));
      const folders = names.map((name) => join(path, name)).filter(isFolder);
      return { path, folders: folders.sort((one, other) => one.localeCompare(other)).map(toRow) };
    } catch {
      return refuse("forbidden", "The folder cannot be read");
    }
  },
});
