import { OF_THE_SHELL, ONLY_LOOKS } from "@mivo/shared/tools/shell-variables";

/** Stands in a text for what only the shell works out: anything, or digits alone. */
export const ANY = "\u0001";
export const DIGITS = "\u0002";
export const UNKNOWN = new RegExp(`[${ANY}${DIGITS}]`, "g");
export const isKnown = (text: string): boolean => !text.includes(ANY) && !text.includes(DIGITS);

/** Some places run what a variable holds. */
const CODE = /`|\$\(/;
const NUMBER = new RegExp(`^\\s*-?[\\d${DIGITS}]*\\s*$`);
const MAX_TEXTS = 500;

/** The shell puts something of its own into these at any time; the first hold numbers as long as nobody sets them. */
const COUNTED = /^(?:RANDOM|SRANDOM|SECONDS|LINENO|EPOCH\w+|BASHPID|PPID|E?UID|SHLVL|HISTCMD)$/;
const BY_SHELL = /^(?:_|REPLY|OPTARG|MAPFILE|BASH\w*|COPROC\w*|PIPESTATUS|FUNCNAME|DIRSTACK|GROUPS|OLDPWD)$/;

/** What each variable may hold that the line sets. */
export type Held = ReadonlyMap<string, readonly string[]>;

/** Stands for what a variable held before the line. */
const EARLIER = "\u0003";
const EARLIER_ALONE: readonly string[] = [EARLIER];

/** Either of two, and nobody knows which; with names, only for these, while the others are as in the second. */
export function eitherOf(one: Held, other: Held, names?: Iterable<string>): Held {
  if (one === other) return other;
  const all = new Map(other);
  for (const name of names ?? new Set([...one.keys(), ...other.keys()])) {
    const [first = EARLIER_ALONE, second = EARLIER_ALONE] = [one.get(name), other.get(name)];
    if (first === second) continue;
    const texts = new Set([...first, ...second]);
    all.set(name, texts.size > MAX_TEXTS ? [ANY] : [...texts]);
  }
  return all;
}

/** What the variables of a line may hold. */
export interface Variables {
  /** Changes with every variable that is set. */
  held: Held;
  /** All that they ever held. */
  readonly ever: Held;
  /** Names that functions have for themselves. */
  readonly locals: Set<string>;
  /** Patterns that fit no file may vanish, in place of being taken as they stand. */
  dropsPatterns: boolean;
  /** Every text that it may hold. */
  of(name: string): readonly string[];
  /** `isMore`: or still what the line gave it before. */
  give(name: string, texts: readonly string[], isMore?: boolean): void;
  /** Programs get it, too. */
  handOn(name: string): void;
  /** What a shell finds that this one starts: those alone that are handed on. `isBare`: perhaps none of them. */
  inProgram(isBare?: boolean): Variables;
  /** Whether to work out a text yields a number and does nothing else: it may hold commands. */
  isNumber(text: string): boolean;
}

/** `spoil` hears of a variable by which anything may come to happen. */
export function createVariables(
  environment: Readonly<Record<string, string | undefined>>,
  spoil: () => void,
  start: Held = new Map(),
): Variables {
  const ever = new Map(start);
  const earlier = (name: string) => (COUNTED.test(name) ? DIGITS : (environment[name] ?? ANY));
  const variables: Variables = {
    held: start,
    ever,
    locals: new Set(),
    dropsPatterns: false,
    of(name) {
      if (BY_SHELL.test(name)) return [ANY];
      const texts = variables.held.get(name) ?? EARLIER_ALONE;
      return texts.map((text) => (text === EARLIER ? earlier(name) : text));
    },
    give(name, texts, isMore = false) {
      // Later lines and all programs have it, too.
      if (OF_THE_SHELL.test(name) || (environment[name] !== undefined && !ONLY_LOOKS.test(name))) spoil();
      if (texts.some((text) => CODE.test(text))) spoil();
      const all = new Set([...(isMore ? (variables.held.get(name) ?? []) : []), ...texts]);
      variables.held = new Map(variables.held).set(name, all.size > MAX_TEXTS ? [ANY] : [...all]);
      const known = new Set([...(ever.get(name) ?? []), ...all]);
      ever.set(name, known.size > MAX_TEXTS ? [ANY] : [...known]);
    },
    handOn(name) {
      if (!ONLY_LOOKS.test(name)) spoil();
    },
    inProgram(isBare = false) {
      const names = new Set([...variables.held.keys(), ...(isBare ? Object.keys(environment) : [])]);
      const found = [...names].map(
        (name) => [name, [...variables.of(name), (isBare ? undefined : environment[name]) ?? ""]] as const,
      );
      return createVariables(environment, spoil, new Map(found));
    },
    isNumber: (text) =>
      !CODE.test(text.replace(/\$\((?:date \+%s|nproc)\)/g, "0")) &&
      !/\$[\d@*{]/.test(text.replace(/\$\{(?:#\w+|\w+)\}/g, "")) &&
      (text.match(/[a-z_]\w*/gi) ?? []).every((name) => {
        const isUnset = environment[name] === undefined && !BY_SHELL.test(name);
        const texts = variables.held.get(name) ?? EARLIER_ALONE;
        if (isUnset && texts.every((value) => value === EARLIER || NUMBER.test(value))) return true;
        return variables.of(name).every((value) => NUMBER.test(value));
      }),
  };
  return variables;
}
