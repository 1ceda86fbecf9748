import { existsSync, readFileSync, statSync } from "node:fs";
import { dirname, join, relative, sep } from "node:path";
import { isFolder } from "../folders/own-folders";
import { isWithin } from "../folders/work-folders";
import type { Environment } from "../harness/environment";
import { entriesOf, realPath } from "./real-path";
import { readShellLine } from "./shell-line";
import { UNKNOWN } from "./variables";

// What starts by its name or with every terminal is mostly more than one file: links lead to programs, and shells read
// further files.

/** What shells read first. */
const SHELL_FILES =
  ".profile .bash_profile .bash_login .bashrc .bash_aliases .zshenv .zprofile .zshrc .zlogin .kshrc".split(
    " ",
  );
const MAX_FILES = 50;
const MAX_BYTES = 256 * 1024;
/** Longer ones are programs of others, which take long to read and name their files plainly. */
const MAX_OWN_LETTERS = 16_000;

/** The first path in the home folder behind a name counts as its value. */
const GIVEN = /(\w+)=[^\n]*?((?:~|\$HOME|\$\{HOME\}|\/)[\w./-]*)/g;
const READ = /(?:^|[\s;&|({])\\?(?:\.|source)[ \t]+["']?([~$/][^\s"';&|)]*)/gm;
/** What only another program could tell. */
const WORKED_OUT = /^[ \t]*(?:export[ \t]+)?\w+="?\$\(.*$/gm;

/** What a script reads further, as its shell would work it out: "*" stands for what only that knows. */
function readBy(text: string, home: string, values: ReadonlyMap<string, string | undefined>) {
  if (text.length > MAX_OWN_LETTERS) return [];
  const { commands } = readShellLine(text.replace(WORKED_OUT, ""), [home], Object.fromEntries(values));
  return commands.flatMap(([program, path]) =>
    /^(?:\.|source)$/.test(program ?? "") && path ? [path.replace(UNKNOWN, "*")] : [],
  );
}

/** The files that a path with a pattern may name, and one that may come to lie beside them. */
function filesFor(path: string): readonly string[] {
  const [start = ""] = path.split(/[*?[]/);
  if (start === path) return [path];
  const folder = dirname(`${start}.`);
  const names = entriesOf(folder).map(({ name }) => join(folder, name));
  return [path, ...names.filter((name) => name.startsWith(start))];
}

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
    const file = statSync(path, { throwIfNoEntry: false });
    if (!file?.isFile() || file.size >= MAX_BYTES) continue;
    const text = readFileSync(path, "utf8").replace(/^\s*#.*$/gm, "");
    for (const [, name = "", value = ""] of text.matchAll(GIVEN)) values.set(name, filledIn(value));
    const named = [...text.matchAll(READ)].map(([, name = ""]) => filledIn(name));
    for (const other of [...named, ...readBy(text, home, values)].flatMap(filesFor).map(realPath))
      if (isWithin(home, other) && !isFolder(other)) found.add(other);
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
