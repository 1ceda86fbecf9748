import { readdir } from "node:fs/promises";
import { join } from "node:path";

/** The paths of all regular files below a folder; links are none. */
export async function filesBelow(folder: string): Promise<readonly string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
}
