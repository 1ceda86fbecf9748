import { realpathSync } from "node:fs";
import { isAbsolute, relative, sep } from "node:path";
import type { Database } from "better-sqlite3";
import { z } from "zod";
import type { Choices } from "../account/choices";
import { isFolder, ownWorkFolders } from "./own-folders";

/** Whether a path lies in a folder or is it. Both have to be real paths. */
export function isWithin(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return !isAbsolute(way) && way.split(sep)[0] !== "..";
}

/** The folders in which coworkers may work: those that the person chose, and the Runtime's own for chats. */
export interface WorkFolders {
  /** By anybody, or by one person: new work never begins where only somebody else wanted it. */
  chosen(scope?: string): readonly string[];
  allows(path: string, scope?: string): boolean;
  /** False when the person had chosen the folder before. */
  choose(path: string): boolean;
  /** Keeps in mind what the person is offered to choose from. */
  offer(paths: readonly string[]): void;
  wasOffered(path: string): boolean;
}

export function createWorkFolders(database: Database, directory: string, choices: Choices): WorkFolders {
  const select = database.prepare<[], string>("SELECT path FROM workspace_roots ORDER BY path").pluck();
  const insert = database.prepare("INSERT INTO workspace_roots (path) VALUES (?) ON CONFLICT DO NOTHING");
  const runtimeFolder = realpathSync(directory);
  let offered: ReadonlySet<string> = new Set();

  const nameOf = (path: string) => `work folder ${path}`;
  // Nobody has said whose those are that were chosen before each person had their own.
  const isChosenBy = (scope: string | undefined) => (path: string) =>
    choices.get(nameOf(path), z.literal(true), scope) !== null || !choices.isKnown(nameOf(path));
  const chosen = (scope?: string) =>
    scope === undefined ? select.all() : select.all().filter(isChosenBy(scope));

  return {
    chosen,
    allows(path, scope) {
      if (!isAbsolute(path) || !isFolder(path)) return false;
      const real = realpathSync(path);
      // Whoever chose the folder around the Runtime's did not mean its store and its keys.
      const allowed = isWithin(runtimeFolder, real) ? ownWorkFolders(runtimeFolder) : chosen(scope);
      return allowed.some((folder) => isWithin(folder, real));
    },
    choose(path) {
      const isNew = insert.run(path).changes > 0;
      if (!isNew && isChosenBy(undefined)(path)) return false;
      choices.put(nameOf(path), true);
      return true;
    },
    offer(paths) {
      offered = new Set(paths);
    },
    wasOffered: (path) => offered.has(path),
  };
}
