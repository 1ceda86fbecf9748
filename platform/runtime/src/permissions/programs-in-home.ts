import { existsSync, readFileSync, statSync } from "node:fs";
import { dirname, join, relative, sep } from "node:path";
import { isWithin } from "../folders/work-folders";
import type { Environment } from "../harness/environment";
import { entriesOf, realPath } from "./real-path";

// What starts by its name or with every terminal is mostly more than one file: links lead to programs, and shells read
// further files.

/** What shells read first. */
const SHELL_FILES =
  ".profile .bash_profile .bash_login .bashrc .bash_aliases .zshenv .zprofile .zshrc .zlogin .kshrc".split(
    " ",
  );
const MAX_FILES = 50;
const MAX_BYTES = 256 * 1024;

/** The first path in the home folder behind a name counts as its value. */
const GIVEN = /(\w+)=[^\n]*?((?:~|\$HOME|\$\{HOME\}|\/)[\w./-]*)/g;
const READ = /(?:^|[\s;&|({])\\?(?:\.|source)[ \t]+["']?([~$/][^\s"';&|)]*)/gm;

/** The files of scripts that shells read as they start. */
export function readByShells(home: string, environment: Environment): readonly string[] {
  const values = new Map(Object.entries({ ...environment, HOME: home }));
  const filledIn = (text: string) =>
    text
      .replace(/^~(?=\/|$)/, home)
      .replace(/\$(?:(\w+)|\{(\w+)[^}]*\})/g, (_, plain, braced) => values.get(plain ?? braced) ?? "");
  const found = new Set(SHELL_FILES.map((name) => join(home, name)));
  for (const path of found) {
    if (found.size > MAX_FILES) break;
    if ((statSync(path, { throwIfNoEntry: false })?.size ?? MAX_BYTES) >= MAX_BYTES) continue;
    const text = readFileSync(path, "utf8").replace(/^\s*#.*$/gm, "");
    for (const [, name = "", value = ""] of text.matchAll(GIVEN)) values.set(name, filledIn(value));
    for (const [, named = ""] of text.matchAll(READ)) {
      const other = realPath(filledIn(named));
      if (isWithin(home, other) && statSync(other, { throwIfNoEntry: false })?.isFile()) found.add(other);
    }
  }
  return [...found];
}

/** What links in these folders lead to. */
export const behindLinks = (folders: readonly string[]): readonly string[] =>
  folders.flatMap((folder) =>
    entriesOf(folder)
      .filter((entry) => entry.isSymbolicLink())
      .map(({ name }) => realPath(join(folder, name)))
      .filter((path) => !isWithin(folder, path)),
  );

/**
 * What belongs to a program beside this file of it: its package, or its folder. Only the file where that is no hidden one,
 * since people work in the others, or where it is `shared` by many.
 */
export function wholeOf(file: string, home: string, shared: ReadonlySet<string>): string {
  const isOwn = (folder: string) => {
    const name = relative(home, folder).split(sep).join("/");
    return name.startsWith(".") && !name.startsWith("..") && !shared.has(name);
  };
  for (let folder = dirname(file); isOwn(folder); folder = dirname(folder))
    if (["package.json", "pyvenv.cfg"].some((name) => existsSync(join(folder, name)))) return folder;
  return isOwn(dirname(file)) ? dirname(file) : file;
}
