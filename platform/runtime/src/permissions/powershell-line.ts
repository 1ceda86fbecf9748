import type { Act } from "./effects";
import { findByPattern } from "./patterns";
import { runProgram } from "./program-effects";
import { changeFolder } from "./shell-builtins";
import { type Place, touch } from "./shell-place";

// Reads the plain lines of PowerShell: commands with words as they stand, one after the other or with pipes between them.

interface Cmdlet {
  readonly act: Act;
  /** What happens to the last path instead. */
  readonly last?: Act;
  /** The words that are no paths, where none has its name before it: what it looks for, or all behind the first. */
  readonly text?: "first" | "rest";
  /** What it gets from the command before is written to its file; otherwise that names its files. */
  readonly writesInput?: true;
  /** Hands on what lies in a folder, and takes the one it runs in where none is named. */
  readonly lists?: true;
  /** Also what lies below. */
  readonly deep?: true;
}

const each = (list: string, cmdlet: Cmdlet) =>
  list
    .split(/\s+/)
    .filter(Boolean)
    .map((name) => [name, cmdlet] as const);

const CMDLETS: ReadonlyMap<string, Cmdlet> = new Map<string, Cmdlet>([
  ...each(
    "get-content gc cat type get-item gi test-path resolve-path rvpa get-filehash format-hex import-csv ipcsv get-acl",
    { act: "read" },
  ),
  ...each("get-childitem gci ls dir", { act: "read", lists: true }),
  ...each("select-string sls", { act: "read", text: "first" }),
  ...each("set-content add-content ac", { act: "edit", text: "rest", writesInput: true }),
  ...each("out-file tee-object tee export-csv epcsv", { act: "edit", writesInput: true }),
  ...each("clear-content clc new-item ni mkdir md", { act: "edit" }),
  ...each("remove-item ri rm rmdir rd del erase", { act: "delete", deep: true }),
  ...each("move-item mi mv move rename-item rni ren", { act: "move", last: "edit", deep: true }),
  ...each("copy-item cpi cp copy", { act: "read", last: "edit" }),
]);

const HARMLESS: ReadonlySet<string> = new Set(
  `write-output write-host echo get-location gl pwd get-date get-process gps ps get-command gcm get-help get-member gm
   measure-object measure select-object select where-object where ? sort-object group-object group get-unique gu
   format-table ft format-list fl format-wide fw out-string out-null out-host start-sleep clear-host cls clear
   convertto-json convertfrom-json get-service gsv get-psdrive split-path join-path get-host get-history`.split(
    /\s+/,
  ),
);
const FOLDER_CHANGES = /^(?:set-location|sl|cd|chdir|push-location|pushd)$/;
const FETCHES = /^(?:invoke-webrequest|iwr|invoke-restmethod|irm)$/;
/** In older versions these are the same. */
const isFetch = (name: string, args: readonly string[]) =>
  FETCHES.test(name) || (/^(?:curl|wget)$/.test(name) && args.some((arg) => /^-(?:outf|inf|uri)/i.test(arg)));
/** Whole commands may stand behind them. */
const LEAVING = /^(?:return|exit)$/;

/** It takes these for quotes, dashes and spaces, too. */
const LOOKALIKES = /[‘’‚‛“”„–—―]|[^\S \t\r\n]/;
const TOKEN =
  /[ \t]*(?:(?<end>;|\r?\n|\|\||&&)|(?<pipe>\|)|(?<quiet>[1-6*]?>{1,2}[ \t]*(?:\$null|&1)(?![^\s;|]))|(?<into>[1-6*]?>{1,2})|(?<comma>,)|'(?<single>[^']*)'(?=[\s;|,]|$)|"(?<double>[^"$`]*)"(?=[\s;|,]|$)|(?<bare>[^\s'"`$(){}@&<>|;,#]+)(?=[\s;|,]|$))/y;

interface Command {
  readonly words: string[];
  readonly files: string[];
  readonly isPiped: boolean;
  hasList: boolean;
}

/** The commands of a line; null where it holds more than plain words. */
function commandsIn(line: string): readonly Command[] | null {
  if (LOOKALIKES.test(line)) return null;
  const text = line.trim();
  const start = (isPiped: boolean): Command => ({ words: [], files: [], isPiped, hasList: false });
  let current = start(false);
  const commands = [current];
  let writes = false;
  for (TOKEN.lastIndex = 0; TOKEN.lastIndex < text.length; ) {
    const found = TOKEN.exec(text)?.groups;
    if (!found) return null;
    const { end, pipe, quiet, into, comma } = found;
    const word = found.single ?? found.double ?? found.bare;
    if (writes && word === undefined) return null;
    if (end !== undefined || pipe !== undefined) {
      current = start(pipe !== undefined);
      commands.push(current);
    } else if (comma !== undefined) current.hasList = true;
    else if (into !== undefined) writes = true;
    else if (quiet === undefined && word !== undefined) {
      (writes ? current.files : current.words).push(word);
      writes = false;
    }
  }
  return writes ? null : commands;
}

/** Files that a command hands on to the next one; null where they are not known. */
type Found = { readonly paths: readonly string[]; readonly isDeep: boolean } | null;

/** Takes in what a line does, or that nobody can tell. */
export function readPowerShellLine(line: string, place: Place): void {
  const commands = commandsIn(line);
  if (!commands) place.effects.isOpaque = true;
  let found: Found = null;
  for (const { words, files, isPiped, hasList } of commands ?? []) {
    for (const file of files) touchAll("edit", file, false, place);
    const [written = "", ...args] = words;
    const name = written.toLowerCase().replace(/\.exe$/, "");
    const cmdlet = CMDLETS.get(name);
    const given: Found | undefined = isPiped ? found : undefined;
    found = null;
    if (cmdlet) found = runCmdlet([name, ...args], cmdlet, hasList, given, place);
    else if (FOLDER_CHANGES.test(name)) {
      if (args.some(isElsewhere)) place.effects.isOpaque = true;
      changeFolder(
        args.map((arg) => pathOf(arg, place)),
        place,
      );
    } else if (isFetch(name, args)) runProgram(["curl", ...args.map(asCurl)], place);
    else if (HARMLESS.has(name)) found = given ?? null;
    else if (name !== "") {
      // A list becomes one word or several.
      if (hasList || (LEAVING.test(name) && args.length > 0)) place.effects.isOpaque = true;
      runProgram(
        [name, ...args.flatMap((arg) => (/[*?[]|^~/.test(arg) ? [arg, ...expand(arg, place)] : [arg]))],
        place,
      );
    }
  }
}

/** The options that matter, by the names that curl has for them. */
function asCurl(arg: string): string {
  if (/^-o/i.test(arg)) return "--output";
  if (/^-inf/i.test(arg)) return "-T";
  return /^-(?:p|c|w|s)/i.test(arg) ? "--config" : arg;
}

/** Settings, variables and the like are on drives of their own. */
const isElsewhere = (word: string) => /::|^[\w.]{2,}:/.test(word);
const isParameter = (word: string) => /^-[a-z]/i.test(word);
/** What follows these is no path. */
const TAKES_TEXT = /^-(?:val|patt|enc|itemt|filt|inc|exc|tot|tai|dep|del)/i;
const SWITCH = /^-(?:r|rec\w*|fo\w*|raw|nonew\w*|simple\w*|case\w*|quiet|list|file|directory|append)$/i;

function runCmdlet(
  command: readonly [string, ...string[]],
  { act, last, text, writesInput, lists, deep }: Cmdlet,
  hasList: boolean,
  given: Found | undefined,
  place: Place,
): Found {
  place.effects.commands.push(command);
  const [name, ...args] = command;
  // "-Path:notes.txt" is one word.
  const words = args.flatMap((arg) => (isParameter(arg) ? arg.split(/:(.*)/s).filter(Boolean) : [arg]));
  // A new link leads elsewhere from the next command on.
  if (words.some(isElsewhere) || words.some((word) => /^(?:symboliclink|junction|hardlink)$/i.test(word)))
    place.effects.isOpaque = true;
  const operands = words.filter((word, at) => !isParameter(word) && !TAKES_TEXT.test(words[at - 1] ?? ""));
  const isPlain = !hasList && words.filter(isParameter).every((word) => SWITCH.test(word));
  const isDeep = deep === true || words.some((word) => /^-r/i.test(word));
  const paths = !isPlain || !text ? operands : text === "first" ? operands.slice(1) : operands.slice(0, 1);
  paths.forEach((path, at) => {
    const isLast = last !== undefined && at === paths.length - 1 && (at > 0 || given !== undefined);
    if (!isLast || !isPlain) touchAll(act, path, isDeep, place);
    // With names before them they may stand in any order.
    if (last && (isLast || !isPlain)) touchAll(last, path, isDeep, place);
  });
  if (given === null && !writesInput) touch(place, act, null);
  if (given && !writesInput)
    for (const path of given.paths) touchAll(act, path, isDeep || given.isDeep, place);
  if (!lists) return /^(?:get-item|gi)$/.test(name) ? { paths, isDeep } : null;
  const listed = paths.length > 0 ? paths : ["."];
  if (paths.length === 0) touch(place, act, ".", { isDeep });
  return { paths: listed.flatMap((path) => [path, `${path}/*`]), isDeep };
}

/** Both slashes part folders. */
function pathOf(written: string, { environment }: Place): string | null {
  const path = written.replaceAll("\\", "/");
  if (!/^~(?:\/|$)/.test(path)) return path;
  return environment.HOME === undefined ? null : environment.HOME + path.slice(1);
}

function expand(written: string, place: Place): readonly (string | null)[] {
  const path = pathOf(written, place);
  if (path === null || !/[*?[]/.test(path)) return [path];
  return place.folders.flatMap((folder): readonly (string | null)[] => findByPattern(path, folder) ?? [null]);
}

function touchAll(act: Act, written: string, isDeep: boolean, place: Place): void {
  touch(place, act, pathOf(written, place), { isDeep });
  // Patterns count within quotes, too.
  if (/[*?[]/.test(written)) for (const path of expand(written, place)) touch(place, act, path, { isDeep });
}
