import { lstat, realpath } from "node:fs/promises";
import { join } from "node:path";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { type ChatFolder, folderTools } from "@mivo/shared/runtime/protocol/tools/folders";
import { isMissingFileError, reportMainError } from "../process/errors";
import { NetworkFolderError, resolveLocalPath, walkSymlinks } from "./links";

// Chats outside projects work in folders of their own, which the Runtime makes.

/** The chats' folders that really are what the Runtime says. */
export async function listScratchFolders(
  tools: RuntimeCaller,
  runtimeDirectory: string,
): Promise<readonly string[]> {
  const result = await tools.call(folderTools.chat_scratch, { action: "list" });
  if (!result.ok) return [];
  const begun = result.data.allocations.filter(({ pending }) => !pending);
  const verified = await Promise.all(
    begun.map((allocation) => verifyScratchAllocation(runtimeDirectory, allocation)),
  );
  return begun.filter((_, index) => verified[index]).map(({ folder }) => folder);
}

/** Whether the folder is the chat's own and no link to somewhere else. */
export async function verifyScratchAllocation(
  runtimeDirectory: string,
  { chat_id, folder }: ChatFolder,
): Promise<boolean> {
  const scratch = join(runtimeDirectory, "scratch");
  if (folder !== join(scratch, chat_id)) return false;
  try {
    for (const path of [scratch, folder]) {
      await walkSymlinks(path);
      if (!(await lstat(path)).isDirectory()) return false;
    }
    const root = await resolveLocalPath(runtimeDirectory);
    return (await realpath(folder)) === join(root, "scratch", chat_id);
  } catch (error) {
    if (!isMissingFileError(error) && !(error instanceof NetworkFolderError))
      reportMainError(error, { site: "main.chat-scratch.verify" });
    return false;
  }
}
