import type { SessionMode } from "@mivo/shared/runtime/protocol/enums";
import type { RuntimeContext } from "../context";
import { isFolder, remakeOwnFolder } from "../folders/own-folders";
import { refuse } from "../refusal";

// What the person must have allowed before an AI app gets to work.

export function requireFolders(
  { directory, workFolders }: Pick<RuntimeContext, "directory" | "workFolders">,
  cwd: string,
  others: readonly string[] = [],
): void {
  for (const folder of [cwd, ...others]) remakeOwnFolder(directory, folder);
  if (!isFolder(cwd))
    refuse("invalid_params", "The folder does not exist", { reason: "cwd_missing", field: "cwd" });
  const foreign = [cwd, ...others].find((folder) => !workFolders.allows(folder));
  if (foreign !== undefined)
    refuse("cwd_not_allowed", "The person has not chosen this folder", { cwd: foreign });
}

export function requireMode(
  { machinePolicy }: Pick<RuntimeContext, "machinePolicy">,
  mode: SessionMode | undefined,
): void {
  if (mode === "yolo" && !machinePolicy.allowsActingWithoutAsking())
    refuse("yolo_not_allowed", "The person has not allowed coworkers to act without asking");
}
