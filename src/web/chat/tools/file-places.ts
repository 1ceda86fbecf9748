// Paths reach the page as AI apps write them: of any system, absolute or not. Both separators count on every
// system.

/** Where something lies, seen from a chat's project folder. */
export interface Place {
  /** In the project folder itself, in a folder inside it, outside it, or outside all that the person shared. */
  readonly where: "project" | "folder" | "outside" | "beyond";
  /** Empty for "project", below the project folder for "folder", otherwise the whole path. */
  readonly folder: string;
}

export interface FilePlace {
  readonly file: string;
  readonly place: Place;
}

const IN_PROJECT: Place = { where: "project", folder: "" };

export function isAbsolutePath(path: string): boolean {
  return /^(?:[\\/]|[a-z]:[\\/])/i.test(path);
}

/**
 * Whether only a shell knows where the path begins: at the person's home folder ("~", "$HOME", "%USERPROFILE%") or at
 * what another variable holds. Such a path is never taken to lie in the project.
 */
const startsElsewhere = (path: string): boolean =>
  /^(?:~[\w.+-]*(?=[\\/]|$)|\$(?!PWD\b|\{PWD\})[\w{]|%\w+%)/.test(path);

/** Whether any of the paths can only be one of Windows. */
export function isWindowsPath(...paths: readonly string[]): boolean {
  return paths.some((path) => path.includes("\\") || /^[a-z]:/i.test(path));
}

/** A path as seen from a folder; unchanged when it begins elsewhere or when the folder is not known. */
export function joinCwdPath(folder: string, path: string): string {
  return folder === "" || isAbsolutePath(path) || startsElsewhere(path) ? path : `${folder}/${path}`;
}

/** The parts of a path without "." and "..". The first is empty for a path from the root. */
export function pathSegments(path: string): readonly string[] {
  const segments: string[] = [];
  const parts = path.replace(/^[\\/]{2}[?.][\\/]/, "").split(/[\\/]/);
  for (const [index, part] of parts.entries()) {
    if (part === "." || (part === "" && index > 0)) continue;
    if (part === ".." && segments.length > 1) segments.pop();
    else segments.push(part);
  }
  return segments;
}

/** The parts of a path below a folder; null when it does not lie there. */
export function relativeSegments(path: string, root: string, windows: boolean): readonly string[] | null {
  if (root === "") return null;
  const segments = pathSegments(joinCwdPath(root, path));
  const rootSegments = pathSegments(root);
  const comparable = (segment: string | undefined) => (windows ? segment?.toLowerCase() : segment);
  const inside = rootSegments.every((segment, index) => comparable(segment) === comparable(segments[index]));
  return inside ? segments.slice(rootSegments.length) : null;
}

/** Whether a path, seen from `base` when it is relative, is `root` or lies in it. */
export function isInsideFolder(path: string, base: string, root: string): boolean {
  if (base === "" && !isAbsolutePath(path)) return false;
  return relativeSegments(joinCwdPath(base, path), root, isWindowsPath(path, base, root)) !== null;
}

const HOME = /^(?:~|\$HOME|\$\{HOME\}|\$env:USERPROFILE|%USERPROFILE%)(?=[\\/]|$)/i;
const HOME_FOLDER = /^(?:\/(?:home|Users)\/[^/]+|\/root|[a-z]:[\\/]Users[\\/][^\\/]+)(?=[\\/]|$)/i;

/** Whether a path lies in a folder that the person shared, which tells where their home folder is. */
export function isShared(path: string, base: string, shared: string): boolean {
  const [home] = HOME_FOLDER.exec(shared) ?? [];
  return isInsideFolder(home === undefined ? path : path.replace(HOME, () => home), base, shared);
}

export function filePlace(path: string, projectFolder: string): FilePlace {
  const { segments, ...location } = locate(path, projectFolder);
  // The root or the home folder itself: no file in it.
  if (location.outside && segments.length === 1)
    return { file: "", place: placeOf({ ...location, segments }) };
  const file = segments.at(-1) ?? path;
  return { file, place: placeOf({ ...location, segments: segments.slice(0, -1) }) };
}

/** Without a path: the project folder itself. */
export function folderPlace(path: string | null, projectFolder: string): Place {
  return path === null ? IN_PROJECT : placeOf(locate(path, projectFolder));
}

interface Location {
  /** Below the project folder, or of the whole path when it lies outside. */
  readonly segments: readonly string[];
  readonly outside: boolean;
  readonly separator: string;
}

function locate(path: string, projectFolder: string): Location {
  const windows = isWindowsPath(path, projectFolder);
  const separator = windows ? "\\" : "/";
  const inProject = relativeSegments(path, projectFolder, windows);
  if (inProject !== null) return { segments: inProject, outside: false, separator };
  // A relative path can lead out of the project too.
  const wholePath = joinCwdPath(projectFolder, path);
  return {
    segments: pathSegments(wholePath),
    outside: isAbsolutePath(wholePath) || startsElsewhere(wholePath),
    separator,
  };
}

function placeOf({ segments, outside, separator }: Location): Place {
  const folder = segments.join(separator);
  if (outside) return { where: "outside", folder: folder || separator };
  return folder === "" ? IN_PROJECT : { where: "folder", folder };
}
