import { type Dirent, lstatSync, readdirSync, readlinkSync, realpathSync, statSync } from "node:fs";
import { basename, dirname, isAbsolute, join, resolve, sep } from "node:path";
import type { Touch } from "./effects";

/** A path as it was written, seen from a folder. "link/.." is the folder above the link's end: nothing is shortened. */
export const pathFrom = (folder: string, path: string): string =>
  isAbsolute(path) ? path : folder + sep + path;

/** More links one after the other lead nowhere. */
const MAX_LINKS = 40;

/** Where a path really leads, also one at which nothing is yet: whoever writes to a link makes the file it names. */
export const realPath = (path: string): string => behindLinks(path, MAX_LINKS);

function behindLinks(path: string, left: number): string {
  try {
    return realpathSync.native(path);
  } catch {
    const parent = dirname(path);
    if (parent === path) return path;
    const name = basename(path);
    const folder = behindLinks(parent, left);
    if (name === "..") return resolve(folder, "..");
    const target = left > 0 ? readLink(join(folder, name)) : null;
    return target === null ? join(folder, name) : behindLinks(pathFrom(folder, target), left - 1);
  }
}

export function leadsToFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}

/** What a call would touch there: to remove a link leaves alone what it leads to. */
export const realPlace = (path: string, { isItself }: Pick<Touch, "isItself">): string =>
  isItself && !/[/.]$/.test(path) ? join(realPath(dirname(path)), basename(path)) : realPath(path);

/** Links of the system's own that lead elsewhere for every program, by their names and where they lie. */
const OF_PROCESS = /^(?:cwd|root|fd|task|map_files|stdin)$/;
const PROCESS = /^\/(?:proc\/[^/]+|dev)$/;
export const isOfProcess = (path: string): boolean =>
  path
    .split("/")
    .some(
      (name, at, names) =>
        at > 1 && OF_PROCESS.test(name) && PROCESS.test(realPath(names.slice(0, at).join("/"))),
    );

/** Also a link that leads nowhere. */
export function isThere(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch {
    return false;
  }
}

/** What a link says; null for anything else. */
export function readLink(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null;
  }
}

/** Nothing for what is no folder, or is closed. */
export function entriesOf(folder: string): readonly Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}
