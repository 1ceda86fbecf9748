import type { Dirent } from "node:fs";
import { entriesOf, leadsToFolder, pathFrom, realPath } from "./real-path";
import type { Arguments, Place } from "./shell-place";

/** So many are read in a few dozen milliseconds. */
const MAX_NAMES = 20_000;

interface Way {
  /** Links to folders are folders, too. */
  readonly follows?: boolean;
  /** What is left out with all that lies below it, by its path as it was asked for. */
  readonly isLeftOut?: (path: string) => boolean;
}

/** All that lies below some paths, with its path; null where it is too much to look at. */
export function allBelow(
  paths: Iterable<string>,
  { folders: from, step }: Pick<Place, "folders" | "step">,
  { follows = false, isLeftOut = () => false }: Way = {},
): readonly (readonly [path: string, entry: Dirent])[] | null {
  const folders = from.flatMap((folder) => [...paths].map((path) => [pathFrom(folder, path), path] as const));
  const found: (readonly [string, Dirent])[] = [];
  const followed = new Set<string>();
  const isNew = (folder: string) => followed.size < followed.add(realPath(folder)).size;
  for (const [folder, asked] of folders) {
    const entries = entriesOf(folder);
    step(entries.length / 10);
    if (found.length + entries.length > MAX_NAMES) return null;
    for (const entry of entries) {
      if (isLeftOut(`${asked}/${entry.name}`)) continue;
      const path = `${folder}/${entry.name}`;
      found.push([path, entry]);
      const isFollowed = follows && entry.isSymbolicLink() && leadsToFolder(path) && isNew(path);
      if (entry.isDirectory() || isFollowed) folders.push([path, `${asked}/${entry.name}`]);
    }
  }
  return found;
}

/** The links that lie there before the line runs, with null where those are too many to look at. */
export function linksIn(paths: Arguments, place: Pick<Place, "folders" | "step">, way: Way = {}): Arguments {
  const known = paths.filter((path) => path !== null);
  const links = allBelow(known, place, way)?.filter(([, entry]) => entry.isSymbolicLink());
  return links?.map(([path]) => (way.follows && leadsToFolder(path) ? `${path}/` : path)) ?? [null];
}

/** Those that lie there by now, with null for others. A "/" at the end of one says that what lies behind it is meant. */
export function linksBelow(paths: Arguments, place: Place, way: Way): Arguments {
  // Whole folders that were put somewhere before may have brought others.
  const mayBeOthers = place.effects.touches.some(
    ({ act, isDeep, isPartly }) => act !== "read" && isDeep && isPartly,
  );
  return mayBeOthers ? [null] : linksIn(paths, place, way);
}
