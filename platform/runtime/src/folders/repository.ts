import { existsSync } from "node:fs";
import { dirname, join } from "node:path";

/** The top folder of the git repository that a path lies in; null where it lies in none. */
export function repositoryTop(path: string): string | null {
  let top = path;
  while (!existsSync(join(top, ".git"))) {
    if (dirname(top) === top) return null;
    top = dirname(top);
  }
  return top;
}
