import { existsSync } from "node:fs";
import { dirname, join } from "node:path";

/** Git also takes a folder for a repository that has what usually lies in ".git". */
export const isBareRepository = (folder: string): boolean =>
  ["HEAD", "objects", "refs"].every((name) => existsSync(join(folder, name)));

/** The top folder of the git repository that a path lies in; null where it lies in none. */
export function repositoryTop(path: string): string | null {
  let top = path;
  while (!existsSync(join(top, ".git")) && !isBareRepository(top)) {
    if (dirname(top) === top) return null;
    top = dirname(top);
  }
  return top;
}
