import {
  closeSync,
  fstatSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmdirSync,
  type Stats,
  statSync,
} from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { inFolderSync, LiesElsewhere, makeFolderBelow, openRealSync } from "@mivo/node/real-folder";
import { refuse } from "../refusal";

// Where coworkers work within the Runtime folder: each has a folder of its own, and so has each chat outside
// projects.

const scratchRoot = (directory: string) => join(directory, "scratch");
const coworkersRoot = (directory: string) => join(directory, "coworkers");
/** The parts of the Runtime folder that coworkers work in. */
export const ownWorkFolders = (directory: string): readonly string[] => [
  scratchRoot(directory),
  coworkersRoot(directory),
];

/** What the system says of a path at which nothing is, or nothing can be: too long, or with a zero byte in it. */
const NOWHERE = ["ENOENT", "ENOTDIR", "ENAMETOOLONG", "ERR_INVALID_ARG_VALUE"];
export const leadsNowhere = (error: unknown): boolean =>
  error instanceof Error && "code" in error && NOWHERE.includes(String(error.code));

const findsFolder = (look: (path: string) => Stats) => (path: string) => {
  try {
    return look(path).isDirectory();
  } catch (error) {
    if (leadsNowhere(error)) return false;
    throw error;
  }
};
/** A link to a folder is none. */
export const isRealFolder = findsFolder(lstatSync);
export const isFolder = findsFolder(statSync);

function makeFolder(path: string): string {
  mkdirSync(path, { recursive: true, mode: 0o700 });
  return path;
}

export const chatFolder = (directory: string, chat_id: string) => join(scratchRoot(directory), chat_id);
export const makeChatFolder = (directory: string, chat_id: string) =>
  makeFolder(chatFolder(directory, chat_id));

/** The chat may not begin after all. */
export function removeEmptyChatFolder(directory: string, chat_id: string): void {
  try {
    rmdirSync(chatFolder(directory, chat_id));
  } catch {
    // Something lies there already, or nothing ever did.
  }
}

/** Makes a folder of a chat or a coworker anew where it is gone: work that needs it goes on. */
export function remakeOwnFolder(directory: string, folder: string): void {
  const parent = dirname(resolve(folder));
  if ([scratchRoot(directory), coworkersRoot(directory)].includes(parent) && !isFolder(folder))
    makeFolder(folder);
}

/** The ids of the chats that have a folder. */
export function chatFolders(
  directory: string,
): readonly { readonly chat_id: string; readonly folder: string }[] {
  const root = scratchRoot(directory);
  if (!isRealFolder(root)) return [];
  return readdirSync(root)
    .map((chat_id) => ({ chat_id, folder: join(root, chat_id) }))
    .filter(({ folder }) => isRealFolder(folder));
}

export function coworkerFolder(directory: string, coworker_id: string): string {
  const root = coworkersRoot(directory);
  const folder = join(root, coworker_id);
  // An id is any text; one that leads elsewhere names no coworker.
  if (dirname(folder) !== root || basename(folder) !== coworker_id) {
    refuse("forbidden", "The coworker has no folder", { coworker_id });
  }
  return folder;
}

export function findCoworkerFolder(directory: string, coworker_id: string): string {
  const folder = coworkerFolder(directory, coworker_id);
  return isRealFolder(folder)
    ? folder
    : refuse("path_not_found", "The coworker's folder does not exist", { coworker_id });
}

/** Coworkers can put a link in their folder's place, and whoever writes for them would write where that leads. */
export function makeCoworkerFolder(directory: string, coworker_id: string): string {
  const folder = makeFolder(coworkerFolder(directory, coworker_id));
  return isRealFolder(folder)
    ? folder
    : refuse("forbidden", "The coworker's folder is a link", { coworker_id });
}

/** Has `use` write into a part of a coworker's folder, which is made where it is missing. A link could lead anywhere. */
export function writeForCoworker<Answer>(
  directory: string,
  coworker_id: string,
  path: string,
  use: (folder: string) => Answer,
): Answer {
  const folder = coworkerFolder(realpathSync(directory), coworker_id);
  try {
    const root = realpathSync(makeFolder(dirname(folder)));
    return inFolderSync(makeFolderBelow(root, join(basename(folder), path)), use);
  } catch (error) {
    if (error instanceof LiesElsewhere || leadsNowhere(error))
      refuse("forbidden", "There is something else where the coworker's files belong", { path });
    throw error;
  }
}

/**
 * Reads a text that coworkers can write; null where there is none. What is told to an AI app, or written anew, must lie
 * there itself: a link could lead to what a limit hides from them.
 */
export function readOwnText(folder: string, path: string): string | null {
  let file: number;
  try {
    file = openRealSync(join(realpathSync(dirname(folder)), basename(folder), path));
  } catch (error) {
    if (error instanceof LiesElsewhere || leadsNowhere(error)) return null;
    throw error;
  }
  try {
    return fstatSync(file).isFile() ? readFileSync(file, "utf8") : null;
  } finally {
    closeSync(file);
  }
}

/** The folders of the coworker's skills: those that hold a SKILL.md. */
export function skillFolders(directory: string, coworker_id: string): readonly string[] {
  const root = join(coworkerFolder(directory, coworker_id), "skills");
  if (!isRealFolder(root)) return [];
  return readdirSync(root)
    .sort()
    .map((name) => join(root, name))
    .filter((folder) => statSync(join(folder, "SKILL.md"), { throwIfNoEntry: false })?.isFile());
}
