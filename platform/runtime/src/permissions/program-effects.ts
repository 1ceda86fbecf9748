import { resolve } from "node:path";
import { type Act, hostOf } from "./effects";
import { runGit } from "./git-effects";
import {
  FILE_PROGRAMS,
  type FileProgram,
  HARMLESS_PROGRAMS,
  NETWORK_PROGRAMS,
  SHELLS,
  STEERING_VARIABLES,
  WRAPPERS,
} from "./programs";
import { type Arguments, isOption, operandsOf, type Place, touch } from "./shell-place";

const MAX_FOLDERS = 64;

/** Folders of the system's own programs; one of the same name elsewhere is another. */
const SYSTEM_PROGRAM = /^(?:\/(?:usr\/(?:local\/)?)?s?bin\/|\/opt\/homebrew\/bin\/)?([^/]+)$/;

/** Options by which a harmless program runs another one. */
const RUNS_ANOTHER =
  /^(?:--(?:pre|compress-program|exec|open-files-in-pager|upload-pack|receive-pack|ext-diff|textconv|use-askpass|pager|files0-from)\b|ext::|\+!)|\b(?:import|include)\s+"/;

/** Takes in what a program does with its arguments. */
export function runProgram([program, ...args]: Arguments, place: Place): void {
  place.effects.commands.push([program ?? null, ...args]);
  if (args.some((arg) => RUNS_ANOTHER.test(arg ?? ""))) place.effects.isOpaque = true;
  const [, name] = SYSTEM_PROGRAM.exec(program ?? "") ?? [];
  const files = FILE_PROGRAMS.get(name ?? "");
  if (name === undefined) place.effects.isOpaque = true;
  else if (WRAPPERS.has(name)) runWrapped(name, args, place);
  else if (SHELLS.has(name)) runShell(args, place);
  else if (NETWORK_PROGRAMS.has(name)) runNetwork(name, args, place);
  else if (files) runOnFiles(files, args, place);
  else if (SPECIAL.has(name)) SPECIAL.get(name)?.(args, place);
  else if (!HARMLESS_PROGRAMS.has(name)) place.effects.isOpaque = true;
}

function runOnFiles(
  { act, deep, pattern, last, edits, takesFolder }: FileProgram,
  args: Arguments,
  place: Place,
): void {
  const options = args.filter((arg) => arg !== null).filter(isOption);
  const operands = operandsOf(args);
  const isDeep = deep === true || (deep !== undefined && options.some((option) => deep.test(option)));
  const hasPattern = pattern !== undefined && !options.some((option) => pattern.test(option));
  const paths = hasPattern ? operands.slice(1) : operands;
  const ends = last !== undefined && paths.length > 1 ? paths.at(-1) : undefined;
  for (const path of ends === undefined ? paths : paths.slice(0, -1)) touch(place, act, path, isDeep);
  if (ends !== undefined && last) touch(place, last, ends);
  if (options.some((option) => edits?.test(option))) for (const path of paths) touch(place, "edit", path);
  if (paths.length === 0 && takesFolder) touch(place, act, ".", isDeep);
  // An option may carry a path of its own, as in "--target-directory=x".
  for (const option of options) {
    const [, value] = /^(?:--[\w-]+=|-[a-zA-Z])(.*[/.].*)$/.exec(option) ?? [];
    if (value !== undefined)
      for (const each of new Set([act, last ?? act])) touch(place, each, value, isDeep);
  }
}

/** "timeout 5 npm test" runs npm. */
function runWrapped(name: string, args: Arguments, place: Place): void {
  // Such as "-Scat notes.txt".
  if (args.some((arg) => /^(?:-[a-z]*S|--split-string)/.test(arg ?? ""))) place.effects.isOpaque = true;
  // It only says where a program is.
  if (name === "command" && /^-[vV]$/.test(args[0] ?? "")) return;
  const isOwn = (arg: string | null) => isOption(arg) || /^(?:\w+=.*|[\d.]+[smhd]?)$/s.test(arg ?? "");
  const start = args.findIndex((arg) => !isOwn(arg));
  for (const arg of start < 0 ? args : args.slice(0, start))
    if (STEERING_VARIABLES.test(/^(\w+)=/.exec(arg ?? "")?.[1] ?? "")) place.effects.isOpaque = true;
  if (start < 0) return;
  const [program = null, ...words] = args.slice(start);
  // What xargs reads becomes arguments too, or takes the place of a word within them.
  const takesPlace = args.slice(0, start).some((arg) => /^(?:-[a-zA-Z]*[Ii]|--replace)/.test(arg ?? ""));
  if (name !== "xargs") runProgram([program, ...words], place);
  else runProgram([program, ...(takesPlace ? words.map(() => null) : words), null], place);
}

function runShell(args: Arguments, place: Place): void {
  const flag = args.findIndex((arg) => /^-[a-z]*c$/.test(arg ?? ""));
  runText(flag < 0 ? null : (args[flag + 1] ?? null), place);
}

function runText(text: string | null, place: Place): void {
  if (text === null) place.effects.isOpaque = true;
  else place.readLine(text);
}

/** Options that hold further options or addresses, or lead the call somewhere else. */
const ELSEWHERE =
  /^(?:-[a-zA-Z]*[Kx]|--(?:config|proxy\S*|preproxy|connect-to|resolve|input-file|execute|url\S*))(?:=|$)/;

function runNetwork(name: string, args: Arguments, place: Place): void {
  args.forEach((arg, index) => {
    const before = args[index - 1] ?? "";
    if (arg === null) {
      place.effects.hosts.push(null);
      touch(place, "read", null);
    } else if (/^(?:-[a-zA-Z]*[oO]|--output\S*|-P|--directory-prefix)$/.test(before)) {
      touch(place, "edit", arg);
    } else if (ELSEWHERE.test(arg) || (name === "wget" && /^-[a-zA-Z]*[ie]/.test(arg))) {
      place.effects.isOpaque = true;
    } else if (isOption(arg)) {
      const [, file] = /^-\w?o(.+)|^--output\S*=(.+)/.exec(arg) ?? [];
      if (file !== undefined) touch(place, "edit", file);
    } else {
      const host = hostOf(arg);
      if (host !== null) place.effects.hosts.push(host);
      // Such as "@notes.txt", "file=@notes.txt" or "file:///notes.txt".
      const [, file] =
        /(?:^|=)[@<](.+)|^file:\/\/(\/.*)/s.exec(arg)?.filter((part) => part !== undefined) ?? [];
      if (file !== undefined) touch(place, "read", file);
      if (/^-(?:T|-upload-file)$/.test(before)) touch(place, "read", arg);
    }
  });
}

function runFind(args: Arguments, place: Place): void {
  const tests = args.findIndex((arg) => arg === null || /^[-(!]/.test(arg));
  const roots = tests < 0 ? args : args.slice(0, tests);
  const acts: Act[] = args.includes("-delete") ? ["read", "delete"] : ["read"];
  for (const root of roots.length > 0 ? roots : ["."])
    for (const act of acts) touch(place, act, root, act === "delete");
  args.forEach((arg, index) => {
    if (/^-f(?:print|ls)/.test(arg ?? "")) touch(place, "edit", args[index + 1] ?? null);
    if (!/^-(?:exec|execdir|ok|okdir)$/.test(arg ?? "")) return;
    const end = args.findIndex((word, at) => at > index && /^(?:;|\+)$/.test(word ?? ""));
    const found = roots.length > 0 ? roots : ["."];
    const command = args.slice(index + 1, end < 0 ? undefined : end);
    const name = command[0] ?? "";
    // It gets every file below, one after the other.
    for (const root of found)
      runProgram(
        command.map((word) => (word === "{}" ? root : word?.includes("{}") ? null : word)),
        place,
      );
    const files = FILE_PROGRAMS.get(name);
    if (files) for (const root of found) touch(place, files.act, root, true);
  });
}

/** A script for sed that neither writes files nor runs commands. */
const QUIET_SED =
  /^(?:\s*(?:(?:\d+|\$|\/(?:[^/\\]|\\.)*\/)(?:,(?:\+?\d+|\$|\/(?:[^/\\]|\\.)*\/))?)?\s*!?(?:[pdq=]|s([/|#,:])(?:(?!\1)[^\\]|\\[\s\S])*\1(?:(?!\1)[^\\]|\\[\s\S])*\1[gIip\d]*)\s*(?:;|\n|$))*$/;

const SPECIAL: ReadonlyMap<string, (args: Arguments, place: Place) => void> = new Map([
  ["git", runGit],
  ["find", runFind],
  ["cd", changeFolder],
  ["pushd", changeFolder],
  ["eval", (args, place) => runText(args.includes(null) ? null : args.join(" "), place)],
  [
    "ln",
    // From the next command on, the link leads there.
    (args, place) => {
      for (const path of operandsOf(args))
        for (const act of ["read", "edit"] as const) touch(place, act, path, true);
    },
  ],
  [
    "sed",
    (args, place) => {
      const givesScript = args.some((arg) => /^(?:-[a-z]*[ef]|--expression|--file)/i.test(arg ?? ""));
      const [script, ...paths] = operandsOf(args);
      if (givesScript || !QUIET_SED.test(script ?? "w")) place.effects.isOpaque = true;
      const act = args.some((arg) => /^(?:-[a-zA-Z]*i|--in-place)/.test(arg ?? "")) ? "edit" : "read";
      for (const path of givesScript ? operandsOf(args) : paths) touch(place, act, path);
    },
  ],
  [
    "awk",
    (args, place) => {
      const [script, ...paths] = operandsOf(args);
      if (/system|getline|[|>@]/.test(script ?? "|") || args.some((arg) => /^-[fiel]/.test(arg ?? "")))
        place.effects.isOpaque = true;
      for (const path of paths) touch(place, "read", path);
    },
  ],
]);

/** A folder that the line changes into is one more in which its commands may run. */
export function changeFolder(args: Arguments, place: Place): void {
  const [path = place.environment.HOME ?? null] = operandsOf(args);
  if (path === null || path === "-") place.effects.isOpaque = true;
  else {
    const further = new Set(place.folders.map((folder) => resolve(folder, path)));
    place.folders.push(...[...further].filter((folder) => !place.folders.includes(folder)));
  }
  if (place.folders.length > MAX_FOLDERS) place.effects.isOpaque = true;
}
