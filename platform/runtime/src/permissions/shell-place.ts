import { basename, dirname, resolve } from "node:path";
import { isRealFolder } from "../folders/own-folders";
import { isWithin } from "../folders/work-folders";
import type { Act, Effects, Touch } from "./effects";
import { entriesOf, isOfProcess, isThere, leadsToFolder, pathFrom } from "./real-path";
import { ANY, isKnown, type Variables } from "./variables";

/** The words of a command; null for one that is not known, and may be several or none. */
export type Arguments = readonly (string | null)[];

/** All that lies below some paths and has such a name. */
export interface Found {
  readonly roots: ReadonlySet<string>;
  readonly named: RegExp | null;
  /** Also below a root that is a link. */
  readonly beginsBehind: boolean;
  /** The links among it that matter to what is done; one with "/" at its end leads to more of it. */
  links(act: Act): Arguments;
}

/** Whether a word stands for any of the files that were found. */
export const isFound = (word: string, { found }: Pick<Place, "found">): boolean =>
  found?.roots.has(word) ?? false;

/** What a command reads where it is given no file. */
export interface Input {
  /** What another command writes, or a text of the line. */
  readonly isGiven: boolean;
  /** As far as the line tells it. */
  readonly text: string | null;
  /** The file that it comes from. */
  readonly file: string | null;
  /** The files whose paths it lists, and nothing else. */
  readonly listed: Found | null;
}
export const NO_INPUT: Input = { isGiven: false, text: null, file: null, listed: null };

/** Where a command runs, and what is gathered of its line. */
export interface Place {
  readonly environment: Readonly<Record<string, string | undefined>>;
  /** Every folder in which it may run. */
  folders: readonly string[];
  /** Those in which the shell was before. */
  left: readonly string[];
  readonly effects: Effects;
  variables: Variables;
  input: Input;
  /** Where links lead that the line makes or puts elsewhere; null where they are too many to look at. */
  readonly linked: (string | null)[];
  /** Where the line puts whole folders: nobody has looked at what lies there then. */
  readonly filled: string[];
  /** The files that `find` and its like put into the command, one after the other. */
  found: Found | null;
  /** Takes in a line that stands within this one, for a shell of its own or for this one. */
  readLine(line: string, isOwn: boolean): void;
  /** Takes in what a program does with its arguments. */
  run(words: Arguments): void;
  /** Counts steps, and ends the reading of a line that takes too many. */
  step(count?: number): void;
}

/** Whether files may be others by now than before the line. */
export const hasChanged = ({ effects }: Pick<Place, "effects">): boolean =>
  effects.isOpaque || effects.touches.some(({ act }) => act !== "read");

/** A word that may be an option for all that is known. */
export const orOpen = (word: string | null): string | null => (word?.startsWith(ANY) ? null : word);

/** Nobody can tell what the line does. */
export function spoil({ effects }: Pick<Place, "effects">): void {
  effects.isOpaque = true;
}

const NOWHERE = /^\/dev\/(?:null|stdout|stderr|tty|fd\/[12])$/;
/** What is written there lands in the file that a program reads. */
const INPUT = /^\/dev\/(?:stdin|fd\/\d+)$/;

const belowOf = ({ named, beginsBehind }: Found) => ({
  isDeep: true,
  named,
  ...(beginsBehind && { isItself: false }),
});

export function touch(place: Place, act: Act, path: string | null, more: Partial<Touch> = {}): void {
  const { folders, effects, found } = place;
  if (path !== null && (NOWHERE.test(path) || (act === "read" && INPUT.test(path)))) return;
  if (path !== null && found?.roots.has(path))
    for (const link of found.links(act))
      effects.touches.push({ ...more, act, path: link, ...(link?.endsWith("/") && belowOf(found)) });
  // A pattern that finds it from now on puts an option into its command.
  if (act === "edit" && /^-./.test(basename(path ?? ""))) spoil(place);
  if (path === null || !isKnown(path)) effects.touches.push({ act, path: null });
  else
    for (const folder of folders) {
      // Where it leads is looked up later.
      place.step(3);
      const full = pathFrom(folder, path);
      const below = found?.roots.has(path) && belowOf(found);
      effects.touches.push({ ...more, ...below, act, path: isOfProcess(full) ? null : full });
    }
}

/** A file that is put into a folder gets its own name there. Gives back where it is then. */
export function land(
  source: string | null,
  target: string | null,
  isDeep: boolean,
  place: Place,
): string | null {
  if (source === null || target === null) {
    touch(place, "edit", null);
    return null;
  }
  if (isFound(target, place)) {
    touch(place, "edit", target, { isDeep: true });
    return target;
  }
  const isMade = (path: string) =>
    place.effects.touches.some((made) => made.act === "edit" && made.path === path);
  const isThere = (folder: string) =>
    leadsToFolder(pathFrom(folder, target)) || isMade(pathFrom(folder, target));
  const name = basename(source);
  const isWhole = /^(?:\.\.?|)$/.test(name) || /\/\.?$/.test(source);
  const into =
    isWhole || !(target.endsWith("/") || place.folders.some(isThere)) ? target : `${target}/${name}`;
  touch(place, "edit", into);
  const isUnseen = (folder: string) =>
    place.filled.some((path) => isWithin(path, resolve(folder, dirname(source))));
  // Each of them gets its own name there.
  if (isFound(source, place) || (/[*?[]/.test(source) && place.folders.some(isUnseen)))
    touch(place, "edit", target, { isDeep: true, isPartly: true });
  if (isDeep) touch(place, "edit", into, { isDeep, isPartly: true });
  if (isDeep) place.filled.push(...place.folders.map((folder) => resolve(folder, into)));
  if (isDeep && isWhole)
    for (const folder of place.folders)
      for (const entry of entriesOf(pathFrom(folder, source)))
        touch(place, "edit", `${into}/${entry.name}`, { isDeep, isPartly: true });
  return into;
}

/** What had this name before is gone, if there was anything. `isEmptied`: so is only what was in it, or behind it. */
export function replace(path: string | null, place: Place, isEmptied = false): void {
  const isFile = (full: string) => isThere(full) && !isRealFolder(full);
  if (path === null || !isKnown(path)) touch(place, "delete", null);
  else if (isFound(path, place) || place.folders.some((folder) => isFile(pathFrom(folder, path))))
    touch(place, "delete", path, { isItself: !isEmptied, isPartly: true });
}
