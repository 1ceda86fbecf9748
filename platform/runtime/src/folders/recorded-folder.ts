import { z } from "zod";
import type { RuntimeContext } from "../context";
import { refuse } from "../refusal";
import { isFolder } from "./own-folders";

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
