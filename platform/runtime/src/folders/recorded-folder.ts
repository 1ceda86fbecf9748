import type { RuntimeContext } from "../context";
import { refuse } from "../refusal";
import { isFolder } from "./own-folders";

/** The folder that a project or a chat names in its record. */
export function recordedFolder(
  { records, workFolders }: RuntimeContext,
  collection: "projects" | "chats",
  id: string,
): string {
  const folder = records.read(collection, id)?.value?.folder;
  if (folder === undefined || !isFolder(folder))
    refuse("path_not_found", "The folder does not exist", { id });
  // Whoever writes records has not chosen the folders in them.
  if (!workFolders.allows(folder)) refuse("forbidden", "The person has not chosen this folder", { id });
  return folder;
}
