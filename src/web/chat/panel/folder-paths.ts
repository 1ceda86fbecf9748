// Where a file lies, seen from a chat's folder.

const ABSOLUTE_PATH = /^(?:\/|[A-Za-z]:\/)/;

export const normalizeRelativePath = (path: string): string =>
  path.replaceAll("\\", "/").replace(/^\.\//, "");

/** null for what lies in none of the folders. */
export function relativeToFolders(path: string, folders: readonly string[]): string | null {
  const normalized = normalizeRelativePath(path);
  if (!ABSOLUTE_PATH.test(normalized)) return normalized;
  const starts = folders.map((folder) => `${folder.replaceAll("\\", "/").replace(/\/+$/, "")}/`);
  const start = starts.find((each) => normalized.startsWith(each));
  return start === undefined ? null : normalized.slice(start.length);
}

export const isHiddenPath = (path: string): boolean =>
  path.split("/").some((segment) => segment.startsWith("."));

export const lastSegment = (path: string): string =>
  path.split("/").findLast((segment) => segment !== "") ?? path;
