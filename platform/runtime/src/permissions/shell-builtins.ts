import { resolve } from "node:path";
import { type Options, readArguments, rolesOf } from "./options";
import { pathFrom, realPath } from "./real-path";
import { type Arguments, orOpen, type Place, spoil, touch } from "./shell-place";
import { ANY, DIGITS, isKnown } from "./variables";

// What shells do themselves: with their folder, their variables and lines within the line.

const behindLink = (folder: string, path: string) => realPath(pathFrom(folder, path));

/** The shell goes on in another folder. */
export function changeFolder(args: Arguments, place: Place): void {
  const [path = place.environment.HOME ?? null, ...more] = args.filter((arg) => !/^-[LP]+$/.test(arg ?? ""));
  // With more than one it stays where it is.
  if (more.length > 0 || place.environment.CDPATH) spoil(place);
  if (path === null || !isKnown(path)) spoil(place);
  else if (/^[-+]\d*$/.test(path)) goBack([], place);
  else {
    place.left = [...new Set([...place.left, ...place.folders])];
    // With "-P" it is the end of a link from which ".." goes on.
    const ends = args.some((arg) => /^-\w*P/.test(arg ?? "")) ? [resolve, behindLink] : [resolve];
    place.folders = [...new Set(ends.flatMap((end) => place.folders.map((folder) => end(folder, path))))];
  }
}

/** To the folder before, or one that stands in a list of the shell's own. */
function goBack(_: Arguments, place: Place): void {
  if (place.left.length === 0) spoil(place);
  else place.folders = [...new Set([...place.left, ...place.folders])];
}

/** Puts something unknown into the variables that it is given. */
const fills =
  (options: Options, others?: string) =>
  (args: Arguments, place: Place): void => {
    const { given, operands, isClear } = readArguments(args, rolesOf(options));
    if (!isClear) spoil(place);
    const names = [...given.filter(({ name }) => name === others).map(({ value }) => value), ...operands];
    // Between brackets anything may stand.
    for (const name of names)
      if (!/^\w+$/.test(name ?? "")) spoil(place);
      else place.variables.give(name ?? "", [ANY]);
  };

const declares =
  (isHandedOn: boolean) =>
  (args: Arguments, place: Place): void => {
    const { given, isClear } = readArguments(args, rolesOf({ flags: "-aAgpx" }));
    if (!isClear) spoil(place);
    for (const word of args.filter((arg) => !/^-/.test(arg ?? ""))) {
      const [, name, value] = /^(\w+)(?:=(.*))?$/s.exec(word ?? "") ?? [];
      if (name === undefined) {
        spoil(place);
        continue;
      }
      const { variables } = place;
      const has = (option: string) => given.some((one) => one.name === option);
      if (!isHandedOn) variables.locals.add(name);
      if (value !== undefined) variables.give(name, [value]);
      // Within a function it begins empty.
      else if (!isHandedOn && !has("p")) variables.give(name, [...variables.of(name), ""]);
      if (isHandedOn || has("x")) variables.handOn(name);
    }
  };

const only =
  (known: RegExp) =>
  (args: Arguments, place: Place): void => {
    if (!args.every((arg) => arg !== null && (known.test(arg) || arg === DIGITS))) spoil(place);
  };

const PLAIN_SETTINGS = /^(?:[-+][eux]*o?|pipefail|errexit|nounset|xtrace)$/;

const DATE: Options = {
  flags: "-uRIjn --utc --universal --iso-8601 --rfc-3339 --rfc-email",
  texts: "-dv --date",
  reads: "-r --reference",
};

export const BUILTINS: ReadonlyMap<string, (args: Arguments, place: Place) => void> = new Map([
  ["cd", changeFolder],
  // Alone it changes places with the one before.
  ["pushd", (args, place) => (args.length > 0 ? changeFolder : goBack)(args, place)],
  ["popd", goBack],
  ["jobs", only(/^-[lnprs]+$/)],
  ["wait", only(/^(?:-n|%?\d+)$/)],
  [
    "eval",
    (args, place) =>
      args.every((arg) => arg !== null && isKnown(arg))
        ? place.readLine(args.join(" "), false)
        : spoil(place),
  ],
  ["read", fills({ flags: "-rs", texts: "-adnNptu" }, "a")],
  ["mapfile", fills({ flags: "-t", texts: "-dnOsu" })],
  ["readarray", fills({ flags: "-t", texts: "-dnOsu" })],
  ["unset", fills({ flags: "-fv" })],
  ["getopts", ([, name = null], place) => place.variables.give(name ?? "PATH", [ANY])],
  [
    "printf",
    (args, place) => {
      if (args[0] === "-v") fills({})([args[1] ?? null], place);
      else if (args[0] === null || args[0]?.replace("-", "").startsWith(ANY)) spoil(place);
    },
  ],
  ["export", declares(true)],
  ["declare", declares(false)],
  ["typeset", declares(false)],
  ["local", declares(false)],
  [
    "let",
    (args, place) => {
      if (args.some((arg) => arg === null || !place.variables.isNumber(arg))) spoil(place);
      for (const name of args.join(" ").match(/[a-z_]\w*/gi) ?? [])
        place.variables.give(name, [DIGITS], true);
    },
  ],
  [
    "set",
    (args, place) => {
      const end = args.indexOf("--");
      if (!args.slice(0, end < 0 ? undefined : end).every((arg) => PLAIN_SETTINGS.test(arg ?? "?")))
        spoil(place);
    },
  ],
  [
    "shopt",
    (args, place) => {
      only(/^(?:-[su]|nullglob|globstar|extglob|failglob|nocaseglob)$/)(args, place);
      if (args.includes("nullglob")) place.variables.dropsPatterns = true;
    },
  ],
  ...["test", "["].map(
    (name) =>
      [
        name,
        (args: Arguments, place: Place): void => {
          // "-v" looks up a name, and runs what may stand in it.
          const isLookup = (arg: string | null, next: string | null | undefined) =>
            orOpen(arg) === null && next !== undefined && !isKnown(next ?? ANY);
          if (args.some((arg, at) => /^-[vR]$|`|\$\(/.test(arg ?? "") || isLookup(arg, args[at + 1])))
            spoil(place);
        },
      ] as const,
  ),
  [
    "date",
    (args, place) => {
      const { given, operands, isClear, isOpen } = readArguments(args, rolesOf(DATE));
      // Without a "+" it is the time to which the clock is set.
      if (!isClear || isOpen || !operands.every((word) => word?.startsWith("+"))) spoil(place);
      for (const { role, value } of given) if (role === "reads") touch(place, "read", value);
    },
  ],
  ["hostname", only(/^-[fsiIdA]$/)],
]);
