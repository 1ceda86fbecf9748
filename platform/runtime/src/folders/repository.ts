import { existsSync, readdirSync, statSync } from "node:fs";
import { dirname, join } from "node:path";

/** Git also takes a folder for a repository that has what usually lies in ".git". */
export const isBareRepository = (folder: string): boolean =>
  ["HEAD", "objects", "refs"].every((name) => existsSync(join(folder, name)));

/** An empty folder of that name is nothing to git. */
function hasRepository(folder: string): boolean {
  const kept = join(folder, ".git");
  const found = statSync(kept, { throwIfNoEntry: false });
  return found !== undefined && (!found.isDirectory() || readdirSync(kept).length > 0);
}

/** The top folder of the git repository that a path lies in; null where it lies in none. */
export function repositoryTop(path: string): string | null {
  let top = path;
  while (!hasRepository(top) && !isBareRepository(top)) {
    if (dirname(top) === top) return null;
    top = dirname(top);
  }
  return top;
}
