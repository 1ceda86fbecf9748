import { OF_THE_SHELL, ONLY_LOOKS } from "@mivo/shared/tools/shell-variables";

/** Stands in a text for what only the shell works out: anything, or digits alone. */
export const ANY = "\u0001";
export const DIGITS = "\u0002";
export const isKnown = (text: string): boolean => !text.includes(ANY) && !text.includes(DIGITS);

/** Some places run what a variable holds. */
const CODE = /`|\$\(/;
const NUMBER = new RegExp(`^\\s*-?[\\d${DIGITS}]*\\s*$`);
const MAX_TEXTS = 500;

/** What the variables of a line may hold. */
export interface Variables {
  /** Every text that it may hold. */
  of(name: string): readonly string[];
  /** `isSure`: it holds nothing else from now on. */
  give(name: string, texts: readonly string[], isSure?: boolean): void;
  /** Programs get it, too. */
  handOn(name: string): void;
  /** Whether to work out a text yields a number and does nothing else: it may hold commands. */
  isNumber(text: string): boolean;
  /** Grows with all that is new. */
  readonly changes: number;
}

/** `spoil` hears of a variable by which anything may come to happen. */
export function createVariables(
  environment: Readonly<Record<string, string | undefined>>,
  spoil: () => void,
): Variables {
  const given = new Map<string, readonly string[]>();
  let changes = 0;
  const of = (name: string) => given.get(name) ?? [environment[name] ?? ANY];
  return {
    of,
    give(name, texts, isSure = false) {
      // Later lines and all programs have it, too.
      if (OF_THE_SHELL.test(name) || (environment[name] !== undefined && !ONLY_LOOKS.test(name))) spoil();
      if (texts.some((text) => CODE.test(text))) spoil();
      const before = given.has(name) || environment[name] !== undefined ? of(name) : [];
      const all = [...new Set(isSure ? texts : [...before, ...texts])];
      if (all.length === before.length && all.every((text) => before.includes(text))) return;
      given.set(name, all.length > MAX_TEXTS ? [ANY] : all);
      changes += 1;
    },
    handOn(name) {
      if (!ONLY_LOOKS.test(name)) spoil();
    },
    isNumber: (text) =>
      !CODE.test(text.replace(/\$\((?:date \+%s|nproc)\)/g, "0")) &&
      !/\$[\d@*{]/.test(text.replace(/\$\{(?:#\w+|\w+)\}/g, "")) &&
      (text.match(/[a-z_]\w*/gi) ?? []).every((name) => {
        const isUnset = !given.has(name) && environment[name] === undefined;
        return isUnset || of(name).every((value) => NUMBER.test(value));
      }),
    get changes() {
      return changes;
    },
  };
}
