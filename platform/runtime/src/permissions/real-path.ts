import { type Dirent, readdirSync, realpathSync } from "node:fs";
import { basename, dirname, isAbsolute, join, resolve, sep } from "node:path";
import type { Touch } from "./effects";

/** A path as it was written, seen from a folder. "link/.." is the folder above the link's end: nothing is shortened. */
export const pathFrom = (folder: string, path: string): string =>
  isAbsolute(path) ? path : folder + sep + path;

/** Where a path really leads, also one at which nothing is yet. */
export function realPath(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    const parent = dirname(path);
    if (parent === path) return path;
    const name = basename(path);
    return name === ".." ? resolve(realPath(parent), "..") : join(realPath(parent), name);
  }
}

/** What a call would touch there: to remove a link leaves alone what it leads to. */
export const realPlace = (path: string, { isItself }: Pick<Touch, "isItself">): string =>
  isItself && !/[/.]$/.test(path) ? join(realPath(dirname(path)), basename(path)) : realPath(path);

/** Nothing for what is no folder, or is closed. */
export function entriesOf(folder: string): readonly Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}
