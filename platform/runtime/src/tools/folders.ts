import { readdirSync, realpathSync } from "node:fs";
import { homedir } from "node:os";
import { basename, isAbsolute, join, relative } from "node:path";
import type { FolderRow } from "@mivo/shared/runtime/protocol/tools/folders";
import { folderTools } from "@mivo/shared/runtime/protocol/tools/folders";
import type { RuntimeContext } from "../context";
import { isGrantProven } from "../folders/grant-proof";
import { isNetworkFolder } from "../folders/network-folder";
import {
  chatFolders,
  findCoworkerFolder,
  isFolder,
  makeCoworkerFolder,
  skillFolders,
} from "../folders/own-folders";
import { projectCandidates } from "../folders/project-candidates";
import { recordedFolder } from "../folders/recorded-folder";
import { prepareChat } from "../folders/reserved-chats";
import { syncConflicts, syncProviderOf } from "../folders/sync-folders";
import { refuse } from "../refusal";
import { serveTools } from "./tool";

export const folderHandlers = serveTools(folderTools, {
  prepare_chat: {
    description: "Make the folder of a chat that is about to start; the same key gives the same chat",
    run: ({ key }, { context }) => prepareChat(context, key),
  },
  chat_scratch: {
    description: "The folders of chats outside projects",
    run({ action, chat_id }, { context: { directory, sessions, ownership } }) {
      const allocations = chatFolders(directory)
        .filter((chat) => (action === "list" ? !ownership.isOthers(chat.chat_id) : chat.chat_id === chat_id))
        .map((chat) => ({ ...chat, pending: sessions.status(chat.chat_id) === null }));
      return { allocations };
    },
  },
  prepare_coworker_folder: {
    description: "The folder of a coworker, made if need be",
    run({ coworker_id }, { context: { directory, records } }) {
      if (!records.get("coworkers", coworker_id))
        refuse("forbidden", "There is no such coworker", { coworker_id });
      return { folder: makeCoworkerFolder(directory, coworker_id) };
    },
  },
  resolve_coworker_folder: {
    description: "The folder of a coworker, if there is one",
    run: ({ coworker_id }, { context }) => ({ folder: findCoworkerFolder(context.directory, coworker_id) }),
  },
  workspace_skills: {
    description: "The folders of the skills that a coworker brings to a chat",
    run({ coworker_id, cwd }, { context }) {
      if (!isFolder(cwd)) refuse("path_not_found", "The folder does not exist", { reason: "launch_cwd" });
      if (!context.workFolders.allows(cwd))
        refuse("cwd_not_allowed", "The person has not chosen this folder", { cwd, reason: "launch_cwd" });
      return { skill_dirs: skillFolders(context.directory, coworker_id) };
    },
  },
  workspace_inspect: {
    description:
      "Which service keeps a folder in step with other computers, and the conflicts it has left there",
    async run({ sync_provider: asked, workspace, sync_conflicts }, { context }) {
      if (workspace && sync_conflicts) {
        const folder = recordedFolder(
          context,
          workspace.kind === "chat" ? "chats" : "projects",
          workspace.id,
        );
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
      const task = context.records.read("trained_tasks", asked.task_id)?.value;
      const folder = task?.schedules.find(({ project_id }) => project_id === null)?.folder;
      if (folder === undefined || !isFolder(folder)) refuse("path_not_found", "The folder does not exist");
      if (!context.workFolders.allows(folder)) refuse("forbidden", "The person has not chosen this folder");
      return { provider: syncProviderOf(folder) };
    },
  },
  workspace_grant: {
    description: "Let coworkers work in a folder that the person has just chosen on this computer",
    run(grant, { context: { directory, workFolders, now } }) {
      const { folder } = grant;
      if (!isGrantProven(directory, grant, now())) refuse("forbidden", "Nobody has chosen this folder");
      if (!isAbsolute(folder) || !isFolder(folder)) refuse("path_not_found", "The folder does not exist");
      // A link could lead elsewhere tomorrow.
      if (relative(folder, realpathSync(folder)) !== "") refuse("forbidden", "The folder is a link");
      return { folder, changed: workFolders.choose(folder) };
    },
  },
  folders_list: {
    description: "The folders in a folder of this computer; without a path, the places to begin at",
    run({ path }, { context }) {
      const toRow = (folder: string): FolderRow => ({
        name: basename(folder) || folder,
        path: folder,
        allowed: context.workFolders.allows(folder, context.ownership.scope()),
      });
      if (path === undefined) {
        const places = ["", "Desktop", "Documents", "Downloads"].map((name) => join(homedir(), name));
        const folders = new Set([...places, ...chosenFolders(context)]);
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
  },
  runtime_admin: {
    project_candidates: {
      description: "The folders in which AI apps have worked before",
      async run(_, { context }) {
        const candidates = await projectCandidates(context);
        context.workFolders.offer(candidates.map(({ path }) => path));
        return { candidates };
      },
    },
    network_folder: {
      description: "Whether a folder lies on another computer",
      run: async ({ folder }) => ({ network: await isNetworkFolder(folder) }),
    },
  },
});

/** Without those that others chose for their projects alone, which earlier versions did not note down. */
function chosenFolders({ workFolders, records, ownership }: RuntimeContext): readonly string[] {
  const projects = records.known("projects").map(({ value }) => value);
  return workFolders.chosen(ownership.scope()).filter((chosen) => {
    const here = projects.filter(({ folder }) => folder === chosen);
    return here.length === 0 || here.some((project) => !ownership.isOthersValue(project));
  });
}
