import { basename, dirname } from "node:path";
import { runPatch, runTar, runUnzip } from "./brought-files";
import { type Act, hostOf } from "./effects";
import { allBelow, linksBelow, linksIn } from "./files-below";
import { listedByFind, runFind } from "./find-effects";
import { runGit } from "./git-effects";
import { type GivenOption, type Roles, readArguments, rolesOf } from "./options";
import {
  FILE_PROGRAMS,
  type FileProgram,
  HARMLESS_PROGRAMS,
  NETWORK_PROGRAMS,
  onlyLooks,
  SHELL_OPTIONS,
  SHELLS,
  WRAPPERS,
  XARGS,
} from "./programs";
import { leadsToFolder, pathFrom, readLink } from "./real-path";
import { runAwk, runSed } from "./scripts";
import { BUILTINS } from "./shell-builtins";
import {
  type Arguments,
  type Found,
  hasChanged,
  isFound,
  land,
  NO_INPUT,
  orOpen,
  type Place,
  replace,
  spoil,
  touch,
} from "./shell-place";
import { isKnown } from "./variables";

/** Folders of the system's own programs; one of the same name elsewhere is another. */
const SYSTEM_PROGRAM = /^(?:\/(?:usr\/(?:local\/)?)?s?bin\/|\/opt\/homebrew\/bin\/)?([^/]+)$/;

/** Takes in what a program does with its arguments. */
export function runProgram([first = null, ...args]: Arguments, place: Place): void {
  place.step(1 + args.length / 10);
  const program = first !== null && isKnown(first) && !isFound(first, place) ? first : null;
  const [, name] = SYSTEM_PROGRAM.exec(program ?? "") ?? [];
  if (name !== "git") place.effects.commands.push([program, ...args.map(orOpen)]);
  const files = FILE_PROGRAMS.get(name ?? "");
  const network = NETWORK_PROGRAMS.get(name ?? "");
  const builtin = BUILTINS.get(name ?? "") ?? SPECIAL.get(name ?? "");
  if (name === undefined) spoil(place);
  else if (WRAPPERS.has(name)) runWrapped(name, args, place);
  else if (SHELLS.has(name) && !onlyLooks(name, args)) runShell(args, place);
  else if (network) runNetwork(name, network, args, place);
  else if (files) runOnFiles(files, args, place);
  else if (builtin) builtin(args, place);
  else if (!HARMLESS_PROGRAMS.has(name) && !onlyLooks(name, args)) spoil(place);
}

const among = (given: readonly GivenOption[], names: true | readonly string[]): boolean =>
  names === true || given.some(({ name }) => names.includes(name));

function runOnFiles(program: FileProgram, args: Arguments, place: Place): void {
  const { act, last, text, takesFolder, isMighty, unlike, odd } = program;
  const { given, operands, isClear, isOpen } = readArguments(args, program.roles);
  // A pattern stands for less from then on.
  const isFewer = place.effects.touches.some((before) => /^(?:delete|move)$/.test(before.act));
  const isUnlike =
    (text ? operands.slice(0, 1) : operands).some((word) => unlike?.test(word ?? "")) ||
    args.some((arg) => odd?.test(arg ?? ""));
  if (!isClear || (isMighty && isOpen) || isUnlike) spoil(place);
  const isDeep = among(given, program.deep);
  const words = text && !among(given, text) ? operands.slice(1) : operands;
  const into = touchGiven(given, place);
  const isLast = last !== undefined && into === undefined && words.length > 1 && !among(given, program.edits);
  const paths = isLast ? words.slice(0, -1) : words;
  // Most cannot read a folder.
  const isInVain = act === "read" && !isDeep && (!takesFolder || takesFolder === "deep");
  for (const path of paths) {
    const isPartly = among(given, program.tells) || (isInVain && isFolderNow(path, place));
    touch(place, act, path, { isDeep, isItself: act === "delete", isPartly });
  }
  if (among(given, program.follows))
    for (const link of linksBelow(paths.length > 0 ? paths : ["."], place, { follows: true }))
      touch(place, act, link, { isDeep });
  if (among(given, program.edits)) for (const path of paths) touch(place, "edit", path);
  const target = isLast ? words.at(-1) : into;
  // Another word may come last by then.
  if (isLast && isFewer) for (const path of paths.slice(1)) touch(place, "edit", path, { isPartly: true });
  if (last && target !== undefined)
    for (const path of paths) {
      const isEach = path !== null && isFound(path, place);
      const into = land(
        ...(isEach ? ([path, target] as const) : landing(path, target, given)),
        isDeep,
        place,
      );
      if (among(given, program.replaces)) replace(into, place);
      else if (path === "/dev/null") replace(into, place, true);
      // Such a word may also be an option.
      const keeps = isOpen || among(given, program.keepsLinks);
      if (path !== null && into !== null && keeps) keepLinks(path, into, place);
    }
  else if (act === "edit" && (place.input.file === "/dev/null" || among(given, program.replaces)))
    for (const path of paths) replace(path, place, true);
  // It may also be an option that names a file.
  if (isOpen) touch(place, act, null);
  if (isOpen && (last || program.writes || program.into)) touch(place, "edit", null);
  const isAlone = paths.length === 0 && (takesFolder !== "deep" || isDeep);
  if (takesFolder && isAlone && !(takesFolder === "alone" && place.input.isGiven))
    touch(place, act, ".", { isDeep });
}

const isFolderNow = (path: string | null, place: Place): boolean =>
  path !== null &&
  !isFound(path, place) &&
  !hasChanged(place) &&
  place.folders.every((folder) => leadsToFolder(pathFrom(folder, path)));

/** What is put where, as far as options change that. */
function landing(source: string | null, target: string | null, given: readonly GivenOption[]) {
  if (source === null || target === null) return [source, target] as const;
  // All that lies in "folder/." goes straight to the target.
  if (among(given, ["parents"])) return [`${source}/.`, `${target}/${source}`] as const;
  return [among(given, ["T", "no-target-directory"]) ? `${source}/.` : source, target] as const;
}

/** Links lead to the same place as before, or to what has that name around them now. */
function keepLinks(source: string, into: string, place: Place): void {
  for (const folder of place.folders) {
    const from = pathFrom(folder, source);
    for (const link of [from, ...linksIn([from], place)]) {
      const text = link === null ? null : readLink(link);
      if (link === null) place.linked.push(null);
      else if (text !== null)
        for (const path of [link, pathFrom(folder, into) + link.slice(from.length)])
          place.linked.push(pathFrom(dirname(path), text));
    }
  }
}

/** What options name; gives back the folder to which everything goes. */
function touchGiven(given: readonly GivenOption[], place: Place): string | null | undefined {
  for (const { role, value } of given)
    if (role === "writes" || (role === "reads" && value !== "-"))
      touch(place, role === "reads" ? "read" : "edit", value);
  return given.findLast(({ role }) => role === "into")?.value;
}

/** "timeout 5 npm test" runs npm. */
function runWrapped(name: string, args: Arguments, place: Place): void {
  const wrapper = WRAPPERS.get(name);
  // It only says where a program is.
  if (!wrapper || (name === "command" && /^-[vV]$/.test(args[0] ?? ""))) return;
  const { given, operands, isClear } = readArguments(args, wrapper.roles, true);
  if (!isClear) spoil(place);
  const isSetting = (word: string | null | undefined) => wrapper.sets && /^\w+=/.test(word ?? "");
  let start = wrapper.own ?? 0;
  for (; isSetting(operands[start]); start += 1) {
    const [, variable = "", value = ""] = /^(\w+)=(.*)$/s.exec(operands[start] ?? "") ?? [];
    place.variables.give(variable, [value]);
    place.variables.handOn(variable);
  }
  if (start >= operands.length) return;
  const { folders, variables } = place;
  if (wrapper.clears === true || among(given, wrapper.clears ?? []))
    place.variables = variables.inProgram(true);
  runProgram(operands.slice(start), place);
  place.variables = variables;
  if (name !== "command" && name !== "builtin") place.folders = folders;
}

/** Options with which these pass on whole lines of their input, only fewer or in another order. */
const SIFTING: ReadonlyMap<string, RegExp> = new Map([
  ["grep", /^(?:[viEFPwx]|invert-match|ignore-case)$/],
  ["head", /^(?:n|lines|\d)$/],
  ["tail", /^(?:n|lines|\d)$/],
  ["sort", /./],
  ["uniq", /^[dui]$/],
]);

/** The files whose paths a command prints; null where it may print anything else. */
export function listedBy(
  [program = null, ...args]: Arguments,
  before: Found | null,
  place: Place,
): Found | null {
  if (program === "find") return listedByFind(args, place);
  const sifts = SIFTING.get(program ?? "");
  const files = sifts || program === "rg" ? FILE_PROGRAMS.get(program ?? "") : undefined;
  if (!files) return null;
  const { given, operands, isClear, isOpen } = readArguments(args, files.roles);
  const paths = files.text && !among(given, files.text) ? operands.slice(1) : operands;
  if (!isClear || isOpen || paths.includes(null)) return null;
  if (paths.length === 0) return sifts && given.every(({ name }) => sifts.test(name)) ? before : null;
  const isList = files.text && among(given, ["l", "files-with-matches", "files"]);
  if (!isList) return null;
  // On their way they go through no links, unless they are told to.
  const links = () => (among(given, files.follows) ? linksBelow(paths, place, { follows: true }) : []);
  return { roots: new Set(paths.filter((path) => path !== null)), named: null, beginsBehind: true, links };
}

/** Whether each path arrives as one word: xargs parts them at spaces, and takes quotes for its own. */
const arePlain = ({ roots }: Found, place: Place): boolean =>
  !hasChanged(place) && (allBelow(roots, place)?.every(([, { name }]) => !/[\s'"\\]/.test(name)) ?? false);

/** What xargs reads becomes arguments too, or takes the place of a word within them. */
function runXargs(args: Arguments, place: Place): void {
  const { given, operands, isClear } = readArguments(args, XARGS, true);
  if (!isClear) spoil(place);
  touchGiven(given, place);
  const before = { ...place };
  const isOwn = !given.some(({ role }) => role === "reads");
  const listed =
    isOwn && place.input.listed && arePlain(place.input.listed, place) ? place.input.listed : null;
  // Of these the last one counts.
  const way = given.findLast(({ name }) => /^(?:[ILn]|max-args|max-lines)$/.test(name));
  const taken = way?.name === "I" ? way.value : undefined;
  const command = operands.length > 0 ? operands : ["echo"];
  place.input = NO_INPUT;
  place.found = listed ?? place.found;
  // Where it gets nothing it may run the command all the same, which then takes what it takes by itself.
  if (taken === undefined && !given.some(({ name }) => /^(?:r|no-run-if-empty)$/.test(name))) {
    const { touches } = place.effects;
    const start = touches.length;
    runProgram(command, place);
    touches.push(...touches.splice(start).map((touch) => ({ ...touch, isPartly: true })));
  }
  for (const found of listed?.roots ?? [null])
    runProgram(
      taken === undefined
        ? [...command, found]
        : command.map((word) => (word === taken ? found : word?.includes(taken ?? "") ? null : word)),
      place,
    );
  Object.assign(place, before);
}

function runShell(args: Arguments, place: Place): void {
  const { given, operands, isClear } = readArguments(args, SHELL_OPTIONS, true);
  const [text = null] = operands;
  const isLine =
    isClear &&
    text !== null &&
    isKnown(text) &&
    !isFound(text, place) &&
    given.some(({ name }) => name === "c");
  const { variables } = place;
  place.variables = variables.inProgram();
  if (isLine) place.readLine(text, true);
  else spoil(place);
  place.variables = variables;
}

/** The file that an option of curl sends. */
const SENT: readonly (readonly [option: RegExp, file: RegExp])[] = [
  [/^(?:F|form)$/, /(?:=|;headers=)["(]?[@<](.+)/s],
  [/^data-urlencode$/, /^[^=]*@(.+)/s],
  [/^(?:b|cookie)$/, /^([^=]+)$/s],
  [/./, /^@(.+)/s],
];

/** Curl works out braces and brackets itself: here they could stand for any host or file. "[::1]" is a host. */
const SEVERAL_PLACES = /^file:.*[[{]|^(?:\w+:\/\/)?(?!\[[\da-f:.]+\])[^/?#]*[[{]/is;

function runNetwork(name: string, roles: Roles, args: Arguments, place: Place): void {
  const { effects } = place;
  const { given, operands, isClear, isOpen } = readArguments(args, roles);
  if (!isClear || isOpen) spoil(place);
  // Between braces curl finds several names.
  if (given.some(({ role, value }) => /^(?:reads|writes)$/.test(role) && /[{}[\]#]/.test(value ?? "")))
    spoil(place);
  // To others a file may have that name.
  const into = touchGiven(
    given.filter(({ value }) => value !== "-"),
    place,
  );
  if (into !== undefined) touch(place, "edit", into, { isDeep: true });
  for (const { name: option, role, value } of given) {
    if (role !== "sends") continue;
    const [, file] = SENT.find(([names]) => names.test(option))?.[1].exec(value ?? "") ?? [];
    // Several files, or more behind the file's name.
    // What is worked out may be the name of a file there.
    const isOpen =
      orOpen(value) === null || (/^(?:F|form|data-urlencode)$/.test(option) && !isKnown(value ?? ""));
    if (isOpen || /%output/.test(value ?? "") || (/^w/.test(option) && file !== undefined)) spoil(place);
    if (file !== undefined) touch(place, "read", /[,;"]/.test(file) ? null : file);
  }
  const isLookup = name !== "curl" && name !== "wget";
  // A name may also stand behind an option, or in what it reads.
  if (isLookup && (operands.length === 0 || among(given, ["q", "x"]))) effects.hosts.push(null);
  // A file may also be sent to another one.
  const sends = among(given, ["T", "upload-file"]) && operands.some((word) => /^file:/i.test(word ?? ""));
  if (sends) spoil(place);
  for (const address of operands) {
    if (isLookup && /^\+/.test(address ?? "")) continue;
    if (name === "curl" && SEVERAL_PLACES.test(address ?? "")) spoil(place);
    const file = /^file:/i.test(address ?? "") ? pathOf(address ?? "") : undefined;
    if (file !== undefined) touch(place, "read", file);
    else effects.hosts.push(hostOf((address ?? "").replace(/^(?:@|\/\/)/, "")));
    const keeps =
      name === "wget"
        ? !among(given, ["O", "output-document", "spider"])
        : among(given, ["O", "remote-name"]);
    if (keeps && !isLookup)
      touch(place, "edit", among(given, ["J", "content-disposition"]) ? null : savedAs(address));
  }
}

function pathOf(address: string): string | null {
  try {
    return decodeURIComponent(new URL(address).pathname);
  } catch {
    return null;
  }
}

/** The name that a download gets of itself. */
function savedAs(address: string | null): string | null {
  const path = address === null ? null : pathOf(/^\w+:\/\//.test(address) ? address : `http://${address}`);
  return path === null ? null : basename(path) || "index.html";
}

const LN = rolesOf({
  flags: "-sfnvirLPTF --symbolic --force --no-dereference --verbose --relative --no-target-directory",
  into: "-t --target-directory",
});

/** From the next command on, a link leads to what it names as seen from its own folder. */
function runLink(args: Arguments, place: Place): void {
  const { given, operands, isClear, isOpen } = readArguments(args, LN);
  if (!isClear) spoil(place);
  const into = touchGiven(given, place);
  const isLast = into === undefined && operands.length > 1;
  const target = isLast ? (operands.at(-1) ?? null) : into === undefined ? "." : into;
  for (const source of isLast ? operands.slice(0, -1) : operands) {
    const places =
      source === null || target === null
        ? [null]
        : [source, `${target}/${source}`, `${dirname(target)}/${source}`];
    for (const path of source?.startsWith("/") ? [source] : places) {
      for (const act of ["read", "edit"] as const satisfies readonly Act[])
        touch(place, act, path, { isDeep: true });
      place.linked.push(...place.folders.map((folder) => path && pathFrom(folder, path)));
    }
    const isExact = among(given, ["n", "T", "no-dereference", "no-target-directory"]);
    const link = land(source && isExact ? `${source}/.` : source, target, false, place);
    if (isOpen || among(given, ["f", "force"])) replace(link, place);
  }
}

/** Nobody is asked again when the time has come. */
function runLater(args: Arguments, place: Place): void {
  if (args.length === 1 && args[0] === "-l") return;
  touch(place, "edit", "/var/spool/cron");
  spoil(place);
}

const SPECIAL: ReadonlyMap<string, (args: Arguments, place: Place) => void> = new Map([
  ["git", runGit],
  ["find", runFind],
  ["xargs", runXargs],
  ["ln", runLink],
  ["sed", runSed],
  ["awk", runAwk],
  ["crontab", runLater],
  ["at", runLater],
  ["patch", runPatch],
  ["tar", runTar],
  ["unzip", runUnzip],
]);
