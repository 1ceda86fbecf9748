import type { RuntimeContext } from "../context";
import { refuse } from "../refusal";
import { isFolder, remakeOwnFolder } from "./own-folders";

/** An AI app only gets to work in folders that are there and that the person has chosen, where it is said who that is. */
export function requireFolders(
  { directory, workFolders }: Pick<RuntimeContext, "directory" | "workFolders">,
  cwd: string,
  others: readonly string[] = [],
  scope?: string,
): void {
  for (const folder of [cwd, ...others]) remakeOwnFolder(directory, folder);
  if (!isFolder(cwd))
    refuse("invalid_params", "The folder does not exist", { reason: "cwd_missing", field: "cwd" });
  const foreign = [cwd, ...others].find((folder) => !workFolders.allows(folder, scope));
  if (foreign !== undefined)
    refuse("cwd_not_allowed", "The person has not chosen this folder", { cwd: foreign });
}
