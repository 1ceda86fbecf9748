import {
  type FlagSpec,
  POWERSHELL_PATH_PARAMETERS,
  POWERSHELL_SWITCH_PARAMETERS,
  POWERSHELL_VALUE_PARAMETERS,
} from "./tables";

export interface ParsedFlag {
  /** A letter, or the name of a long option. */
  readonly name: string;
  readonly value: string | null;
}

interface ParsedArgs {
  readonly flags: readonly ParsedFlag[];
  readonly pattern: string | null;
  readonly operands: readonly string[];
}

interface WordFlags {
  readonly flags: readonly ParsedFlag[];
  /** Whether the next word is the value of the last flag. */
  readonly usesNext: boolean;
}

/** The arguments of a program as getopt reads them; null when one of its options is not known. */
export function parseCommandArgs(words: readonly string[], spec: FlagSpec): ParsedArgs | null {
  const flags: ParsedFlag[] = [];
  const operands: string[] = [];
  for (let index = 0; index < words.length; index += 1) {
    const word = words[index] ?? "";
    if (word === "--") {
      operands.push(...words.slice(index + 1));
      break;
    }
    if (!word.startsWith("-") || word === "-") {
      operands.push(word);
      continue;
    }
    const next = words[index + 1] ?? null;
    const read = word.startsWith("--") ? parseLongFlag(word, next, spec) : splitShortFlags(word, next, spec);
    if (!read) return null;
    flags.push(...read.flags);
    if (read.usesNext) index += 1;
  }
  const takesPattern = spec.pattern && !flags.some((flag) => isPatternFlag(flag.name, spec));
  const [pattern = null, ...paths] = operands;
  return takesPattern ? { flags, pattern, operands: paths } : { flags, pattern: null, operands };
}

function isPatternFlag(name: string, spec: FlagSpec): boolean {
  return name.length === 1 ? spec.patternShort.includes(name) : spec.patternLong.has(name);
}

function parseLongFlag(word: string, next: string | null, spec: FlagSpec): WordFlags | null {
  const [, name = "", value = null] = /^--([^=]*)(?:=(.*))?$/s.exec(word) ?? [];
  if (!spec.long.has(name)) return null;
  const usesNext = value === null && spec.longWithValue.has(name);
  return { flags: [{ name, value: usesNext ? next : value }], usesNext };
}

/** "-iA3" holds i and A with the value 3. */
function splitShortFlags(word: string, next: string | null, spec: FlagSpec): WordFlags | null {
  const flags: ParsedFlag[] = [];
  for (let index = 1; index < word.length; index += 1) {
    const name = word.charAt(index);
    if (spec.short.includes(name)) {
      const rest = word.slice(index + 1);
      flags.push({ name, value: rest === "" ? next : rest });
      return { flags, usesNext: rest === "" };
    }
    if (!spec.switches.includes(name)) return null;
    flags.push({ name, value: null });
  }
  return { flags, usesNext: false };
}

/**
 * The words of a PowerShell command that may be paths, those with a name first and the destination last; null when it has a
 * parameter that is not known.
 */
export function readPowerShellPaths(words: readonly string[]): readonly string[] | null {
  const named: string[] = [];
  const paths: string[] = [];
  const destination: string[] = [];
  const pathsIn = (list: string) => list.split(",").filter((path) => path !== "");
  for (let index = 0; index < words.length; index += 1) {
    const word = words[index] ?? "";
    const [, parameter, , givenValue] = /^-([a-z][^:]*)(:(.*))?$/is.exec(word) ?? [];
    if (parameter === undefined) {
      paths.push(...pathsIn(word));
      continue;
    }
    const name = parameter.toLowerCase();
    if (POWERSHELL_SWITCH_PARAMETERS.has(name)) continue;
    const isPath = POWERSHELL_PATH_PARAMETERS.has(name);
    if (!isPath && !POWERSHELL_VALUE_PARAMETERS.has(name)) return null;
    if (givenValue === undefined) index += 1;
    if (isPath)
      (name === "destination" ? destination : named).push(...pathsIn(givenValue ?? words[index] ?? ""));
  }
  return [...named, ...paths, ...destination];
}

/** The name of the program that a word starts: "git" for "C:\Git\bin\GIT.EXE". */
export function commandBaseName(word: string): string {
  return word
    .replace(/^.*[\\/]/s, "")
    .replace(/\.exe$/i, "")
    .toLowerCase();
}

/** Git's bash on Windows writes C:/work as /c/work. */
export function msysDrivePath(path: string, windows: boolean): string {
  const [, drive, rest] = /^\/([a-z])(?:\/(.*))?$/is.exec(path) ?? [];
  return windows && drive !== undefined ? `${drive.toUpperCase()}:/${rest ?? ""}` : path;
}
