import { existsSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { readPlainText, repositoriesAround } from "../folders/repository";
import { hooksEverywhere, hooksIn, keptFor, runsAtALook } from "../folders/repository-settings";
import { isWithin } from "../folders/work-folders";
import { runGitApply } from "./brought-files";
import { hostOf, type Touch } from "./effects";
import { GIT_COMMANDS, type GitCommand } from "./git-commands";
import { type GivenOption, readArguments, rolesOf } from "./options";
import { leadsToFolder, pathFrom, realPath } from "./real-path";
import { type Arguments, land, orOpen, type Place, spoil, touch } from "./shell-place";
import { ANY, isKnown } from "./variables";

interface Repository {
  /** The folder with its files. */
  readonly top: string;
  readonly settings: string;
  /** Git would run what somebody put there, whatever it does. */
  readonly runsPrograms: boolean;
  /** The same where it changes anything. */
  readonly hasHooks: boolean;
}

/** The folders in which paths may begin, also for who is in the repository's own one. */
const topsAround = (start: string): readonly string[] =>
  repositoriesAround(realPath(start)).map((top) => (basename(top) === ".git" ? dirname(top) : top));

/** Whether the line puts a repository there first, with settings that nobody has looked at. */
function isBrought(folder: string, { effects, linked }: Place): boolean {
  const isNew = !leadsToFolder(folder);
  const isIn = ({ act, path, isDeep }: Touch) =>
    act === "edit" &&
    path !== null &&
    (basename(path) === "HEAD" || (isNew && isDeep === true && isWithin(path, folder)));
  return effects.touches.some(isIn) || (isNew && linked.length > 0);
}

/** What the person has set for all repositories. */
const ownSettings = ({ HOME = "", XDG_CONFIG_HOME }: Place["environment"]) =>
  [join(HOME, ".gitconfig"), join(XDG_CONFIG_HOME || join(HOME, ".config"), "git/config")] as const;

/** The repositories in which a command may run. */
function repositoriesOf({ folders, environment }: Place): readonly Repository[] {
  const everywhere = hooksEverywhere(ownSettings(environment));
  return folders.flatMap(topsAround).map((top) => {
    const kept = keptFor(top);
    const own = kept.filter((one) => one.top === top).map(({ folder }) => join(folder, "config"));
    return {
      top,
      settings: own.map((path) => readPlainText(path) ?? "").join("\n"),
      runsPrograms: Object.values(runsAtALook(kept)).some((found) => found.length > 0),
      hasHooks: hooksIn(kept).length > 0 || everywhere.some((folder) => existsSync(join(top, folder))),
    };
  });
}

const OWN = rolesOf({
  flags: "-Pp --no-pager --paginate --no-optional-locks --version --help",
  texts: "-Cc",
});

/** What a command may set for itself without anything running by it. */
const PLAIN_SETTING =
  /^(?:(?:user|color|advice|log|pull|push|merge|rerere|safe)\.\w+(?:=|$)|core\.(?:quotepath|autocrlf|pager=cat$)|init\.defaultbranch|commit\.gpgsign)/i;

export function runGit(args: Arguments, place: Place): void {
  const { effects, folders } = place;
  // It looks for repositories and reads their settings.
  place.step(20);
  const { given: own, operands, isClear } = readArguments(args, OWN, true);
  const [name = null, ...rest] = operands;
  // "+main" and ":main" say it as well.
  const has = (start: RegExp) => name === "push" && rest.some((word) => start.test(word ?? ""));
  const implied = [...(has(/^\+/) ? ["-f"] : []), ...(has(/^\+?:./) ? ["-d"] : [])];
  effects.commands.push(["git", ...operands.map(orOpen), ...implied]);
  if (folders.some((folder) => isBrought(folder, place))) spoil(place);
  const command = GIT_COMMANDS.get(name ?? "");
  const isPlain = own.every((option) => option.name !== "c" || PLAIN_SETTING.test(option.value ?? ""));
  if (!isClear || !isPlain || (!command && operands.length > 0)) spoil(place);
  if (!command) return;
  for (const { name: option, value } of own)
    if (option === "C" && !isKnown(value ?? ANY)) spoil(place);
    else if (option === "C") place.folders = place.folders.map((folder) => pathFrom(folder, value ?? ""));
  if (name === "apply" || name === "am") runGitApply(rest, place);
  else runCommand(name ?? "", command, rest, place);
  place.folders = folders;
}

const among = (given: readonly GivenOption[], names: readonly string[]) =>
  given.some(({ name }) => names.includes(name));

/**
 * A file as it once was, by its path or its hash, which looks like a commit's. "git show" prints it whatever its options
 * say, and under a tag's name other commands do.
 */
const PAST_FILE = /^[^/:]*:(?!\/)|^(?:.*-g)?[\da-f]{4,}(?:\^\{.*)?$/i;

/** Words that only name things in these commands; with others they change settings or files. */
const LOOKING: Readonly<Record<string, RegExp>> = {
  remote: /^(?:get-url|show)$/,
  worktree: /^list$/,
  reflog: /^show$/,
};

function runCommand(name: string, command: GitCommand, args: Arguments, place: Place): void {
  const { effects, environment, folders } = place;
  // Where all words are names, or all are paths, it ends the options alone.
  const takesPaths = /^(?:rm|mv)$/.test(name);
  const end = command.onlyNames || takesPaths ? -1 : args.indexOf("--");
  const {
    given,
    operands: words,
    isClear,
    isOpen,
  } = readArguments(end < 0 ? args : args.slice(0, end), command.roles);
  const behind = end < 0 ? [] : args.slice(end + 1);
  const [first = ""] = words;
  let { act } = command;
  if (!isClear || isOpen) spoil(place);
  const isRead = given.some((option) => /^(?:l|list|get.*)$/.test(option.name));
  if (name === "config" && words.length > 1 && !isRead) {
    spoil(place);
    if (among(given, ["global"])) touch(place, "edit", ownSettings(environment)[0]);
    else if (!PLAIN_SETTING.test(first ?? "")) touch(place, "edit", ".git/config");
  }
  if (LOOKING[name] && first !== "" && !LOOKING[name].test(first ?? "")) spoil(place);
  if (name === "stash" && /^(?:list|drop|clear|show)$/.test(first ?? ""))
    act = first === "show" ? "shows" : "looks";
  for (const { role, value } of given) if (role === "reads") touch(place, "read", value);

  const repositories = repositoriesOf(place);
  const changes = !/^(?:looks|shows)$/.test(act);
  if (repositories.some(({ runsPrograms, hasHooks }) => runsPrograms || (changes && hasHooks))) spoil(place);
  if (act === "reaches" || command.reachesOut || (name === "remote" && first === "show")) {
    const sources = sourcesOf(name === "remote" ? words[1] : words[0], repositories);
    effects.hosts.push(...sources.filter((host) => host !== undefined));
    // What another repository here gets from this one is as good as pushed.
    const isElsewhere = folders.some(
      (folder) => topsAround(folder)[0] !== topsAround(environment.PWD ?? folder)[0],
    );
    if (/^(?:fetch|pull)$/.test(name) && sources.some((host) => host == null) && isElsewhere)
      effects.commands.push(["git", null]);
  }

  // Before "--" stand names of commits, and without it also files.
  const isPattern = (word: string | null) => /^:|[*?[]/.test(word ?? "");
  const isFile = (word: string | null) =>
    takesPaths || folders.some((folder) => existsSync(pathFrom(folder, word ?? "")));
  const found = end < 0 ? words.filter((word) => isPattern(word) || isFile(word)) : behind;
  const paths = command.onlyNames ? [] : found.map((path) => (isPattern(path) ? null : path));
  // All that has a name may be a file, too.
  const isAll = name === "show" && among(given, ["all", "branches", "tags", "remotes"]);
  const isPastFile =
    isAll || (/^(?:show|tag)$/.test(name) && words.some((word) => word === null || PAST_FILE.test(word)));
  const isShown =
    isPastFile ||
    (act === "shows"
      ? !among(given, command.hides) || among(given, command.shows)
      : among(given, command.shows));
  const isLimited = !isAll && !among(given, ["full-diff"]);
  // Files are added from the folder where that happens; all else is about the whole repository.
  for (const { top } of repositories) touch(place, "read", name === "add" ? "." : top);
  if (isShown) showContents(name, words, isLimited ? paths : [], repositories, place);
  else if (act === "looks") for (const path of paths) touch(place, "read", path);
  if (/^(?:checkout|restore)$/.test(name)) {
    const sources = given.filter((option) => /^(?:s|source)$/.test(option.name)).map(({ value }) => value);
    touchPast([...words, ...sources], repositories, place);
  }
  if (act === "changes") changeFiles(name, command, given, words, paths, repositories, place);
}

function showContents(
  name: string,
  words: Arguments,
  paths: Arguments,
  repositories: readonly Repository[],
  place: Place,
): void {
  const past = touchPast(words, repositories, place);
  for (const path of paths) touch(place, "read", path, { isDeep: true });
  // A commit beside such a file is shown as well.
  if (paths.length > 0 || (past > 0 && past === words.length)) return;
  if (name === "grep") touch(place, "read", ".", { isDeep: true });
  else touch(place, "read", null);
}

/** "HEAD:notes.txt" is a file as it once was, and seen from the uppermost folder. Gives back how many there are. */
function touchPast(words: Arguments, repositories: readonly Repository[], place: Place): number {
  const past = words.flatMap((word) => /^[^/:]*:(?![(!^/])(?:[0-3]:)?(.+)/.exec(word ?? "")?.[1] ?? []);
  for (const path of past)
    for (const from of path.startsWith(".")
      ? [path]
      : [path, ...repositories.map(({ top }) => join(top, path))])
      touch(place, "read", from, { isDeep: true });
  return past.length;
}

/** With these it changes files whatever else it is told. */
const OVERWRITES = /^(?:f|force|discard-changes|hard|keep|merge)$/;

function changeFiles(
  name: string,
  { spares }: GitCommand,
  given: readonly GivenOption[],
  words: Arguments,
  paths: Arguments,
  repositories: readonly Repository[],
  place: Place,
): void {
  if (name === "clone" || name === "init") {
    const [source = ".", target = name === "init" ? source : basename(source ?? "", ".git")] = words;
    // It brings along the files beside the repository.
    const files = source?.replace(/^file:\/\/[^/]*/i, "").replace(/(?<=^|\/)\.git\/*$/, ".") ?? null;
    if (name === "clone" && urlHost(source ?? "") === undefined)
      touch(place, "read", files, { isDeep: true });
    touch(place, "edit", target);
    return;
  }
  // A new branch from here leaves the files as they are.
  const isSpared =
    among(given, spares) &&
    (!/^(?:checkout|switch)$/.test(name) || words.length === 0) &&
    (name === "rm" || !given.some((option) => OVERWRITES.test(option.name)));
  if (isSpared || given.some((option) => option.name === "dry-run")) return;
  if (name === "rm") for (const path of paths) touch(place, "delete", path, { isDeep: true });
  else if (name === "mv") {
    for (const path of paths.slice(0, words.length - 1)) touch(place, "move", path, { isDeep: true });
    for (const path of paths) land(path, words.at(-1) ?? null, true, place);
  } else {
    // Most change files anywhere in the repository.
    const tops = name === "clean" ? [] : repositories.map(({ top }) => top);
    const around = tops.length > 0 ? [...new Set(tops)] : ["."];
    for (const act of ["edit", "delete"] as const) {
      for (const path of paths) touch(place, act, path);
      for (const path of paths.length > 0 ? paths : around)
        touch(place, act, path, { isDeep: true, isPartly: true });
    }
  }
}

/** The host of an address as git writes them; undefined for a folder, null for one that could be any. */
function urlHost(url: string): string | null | undefined {
  if (/^file:\/\/|^\.{0,2}(?:\/|$)/.test(url)) return undefined;
  if (/^\w+:\/\//.test(url)) return hostOf(url);
  if (url.includes("::")) return null;
  const [, host] = /^(?:[^@/:]+@)?([^:/]+):/.exec(url) ?? [];
  return host === undefined ? undefined : hostOf(host);
}

/**
 * The hosts that the command reaches, or could reach by the repository's settings: what it names may be a name from
 * there. Undefined for a folder.
 */
function sourcesOf(
  address: string | null | undefined,
  repositories: readonly Repository[],
): readonly (string | null | undefined)[] {
  if (address === null) return [null];
  if (address !== undefined && !/^[\w.-]+$/.test(address)) return [urlHost(address)];
  const settings = repositories.map((repository) => repository.settings).join("\n");
  const urls = [...settings.matchAll(/^\s*(?:push)?url\s*=\s*(.+?)\s*$/gim)].map(([, url = ""]) =>
    urlHost(url),
  );
  if (urls.length === 0 || /insteadof|^\s*\[include|vcs\s*=/im.test(settings)) return [null];
  return urls;
}
