// Where a file lies, seen from a chat's folder.

const ABSOLUTE_PATH = /^(?:\/|[A-Za-z]:\/)/;

export const normalizeRelativePath = (path: string): string =>
  path.replaceAll("\\", "/").replace(/^\.\//, "");

/** null for what lies outside the folder. */
export function relativeToFolder(path: string, folder: string | null): string | null {
  const normalized = normalizeRelativePath(path);
  if (!ABSOLUTE_PATH.test(normalized)) return normalized;
  if (folder === null) return null;
  const start = `${folder.replaceAll("\\", "/").replace(/\/+$/, "")}/`;
  return normalized.startsWith(start) ? normalized.slice(start.length) : null;
}

export const isHiddenPath = (path: string): boolean =>
  path.split("/").some((segment) => segment.startsWith("."));

export const lastSegment = (path: string): string =>
  path.split("/").findLast((segment) => segment !== "") ?? path;
