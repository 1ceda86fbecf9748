import type { Arguments } from "./shell-place";
import { ANY, isKnown } from "./variables";

/**
 * The options that are known of a program, by what stands behind them. "-abc" is three of them, "-#" any number and
 * "--all" one more. With any other option the program may do anything.
 */
export interface Options {
  /** Nothing, or a text within the same word. */
  readonly flags?: string;
  /** A text within the same word, also behind a letter, as in "-i.bak". */
  readonly endings?: string;
  /** A text. */
  readonly texts?: string;
  /** Two texts. */
  readonly pairs?: string;
  /** A file that is read, or one that is written. */
  readonly reads?: string;
  readonly writes?: string;
  /** The folder to which everything else goes. */
  readonly into?: string;
  /** A text that may name a file to be sent, as in "file=@notes.txt". */
  readonly sends?: string;
}

type Role = keyof Options;
export type Roles = ReadonlyMap<string, Role>;

const NAMES: readonly Role[] = ["flags", "endings", "texts", "pairs", "reads", "writes", "into", "sends"];

/** "-ab --all" names "a", "b" and "all". */
export const optionNames = (list = ""): readonly string[] =>
  list
    .split(/\s+/)
    .flatMap((word) => (word.startsWith("--") ? [word.slice(2)] : [...word.slice(1)]))
    .flatMap((name) => (name === "#" ? [..."0123456789"] : [name]));

export const rolesOf = (options: Options): Roles =>
  new Map(NAMES.flatMap((role) => optionNames(options[role]).map((name) => [name, role] as const)));

export interface GivenOption {
  readonly name: string;
  readonly role: Role;
  /** Null where only the shell could tell; it may also work out parts of a text. */
  readonly value: string | null;
}

interface ReadArguments {
  readonly given: readonly GivenOption[];
  readonly operands: Arguments;
  /** Every option is known. */
  readonly isClear: boolean;
  /** A word may be any option, or several. */
  readonly isOpen: boolean;
}

/** Tells a program's options from its operands. `leads`: all behind the first operand belongs to that. */
export function readArguments(args: Arguments, roles: Roles, leads = false): ReadArguments {
  const given: GivenOption[] = [];
  const operands: (string | null)[] = [];
  let isClear = true;
  let isOpen = false;
  let at = 0;
  const wordOf = (arg: string | null | undefined) => (arg != null && isKnown(arg) ? arg : null);
  const take = (name: string, glued: string | undefined): void => {
    const role = roles.get(name);
    if (role === undefined) isClear = false;
    else if (role === "flags" || role === "endings") given.push({ name, role, value: glued ?? "" });
    else {
      if (role === "pairs") at += 1;
      if (glued === undefined && at >= args.length) isClear = false;
      isOpen ||= glued === undefined && args[at] === null;
      const text = glued ?? args[at++] ?? null;
      given.push({ name, role, value: role === "texts" || role === "sends" ? text : wordOf(text) });
    }
  };
  while (at < args.length) {
    const arg = args[at++] ?? null;
    if (arg === "--" || arg === null || !/^-./s.test(arg)) {
      isOpen ||= arg === null || arg.startsWith(ANY);
      if (arg !== "--") operands.push(leads ? arg : wordOf(arg));
      if (arg !== "--" && !leads) continue;
      operands.push(...args.slice(at).map((word) => (leads ? word : wordOf(word))));
      break;
    }
    const [, long, value] = /^--([^=]+)(?:=(.*))?$/s.exec(arg) ?? [];
    if (long !== undefined) take(long, value);
    else
      for (let letter = 1; letter < arg.length; letter += 1) {
        const name = arg[letter] ?? "";
        const isLast = roles.get(name) !== "flags";
        take(name, isLast ? arg.slice(letter + 1) || undefined : undefined);
        if (isLast) break;
      }
  }
  return { given, operands, isClear, isOpen };
}
