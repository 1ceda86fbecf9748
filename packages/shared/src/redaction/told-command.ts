import { readToolInputFields, type ToolInputValue } from "../tools/input";
import { COMMAND_INPUT_KEYS } from "../tools/tables";
import { PROGRAMS, TOLD_OPTIONS, WRAPPERS } from "./told-words";

// Any word of a command can be a password. A report tells of one only the words that are known to be harmless.

declare const told: unique symbol;
/** What may be told of a command. A field of this type takes no command itself. */
export type ToldCommand = string & { readonly [told]: true };

/** Stands for all that is not told. */
const HIDDEN = "…";
/** Characters of a command that are looked at. */
const LENGTH_LIMIT = 4000;

/** A piece of a word; what only a shell could work out is none, and ends what is told. */
const QUOTED = String.raw`'[^']*'|"(?:[^"\\$\x60]|\\[\s\S]|\$\{\w+\}|\$(?![({]))*"`;
const BARE = String.raw`\\[^\r\n]|\$\{\w+\}|\$(?![({'"])|[^\s'"\\\x60$;&|<>()]`;
const PIECES = new RegExp(
  String.raw`(?:[ \t]|\\\r?\n)+|#[^\r\n]*|(?<word>(?:${QUOTED}|${BARE})+)|(?<end>&&|\|[|&]?|;|&(?![>&])|(?:\r?\n)+)|&?>{1,2}&?|<(?!<)&?`,
  "gy",
);

type Tell = (word: string) => string;

/** Tells of each command of a line its program, what that was to do, and the names of its options. */
function tellCommand(line: string): ToldCommand {
  const shown: string[] = [];
  const show = (word: string) => {
    if (word !== HIDDEN || shown.at(-1) !== HIDDEN) shown.push(word);
  };
  let tell = createTeller();
  let end = 0;
  const whole = line.trim();
  // Half a word may be another one.
  const text = whole.length > LENGTH_LIMIT ? whole.slice(0, LENGTH_LIMIT).replace(/\S*$/, "") : whole;
  for (const { 0: piece, index, groups } of text.matchAll(PIECES)) {
    end = index + piece.length;
    if (groups?.word !== undefined) show(tell(piece));
    else if (groups?.end !== undefined) {
      show(piece.trim() || ";");
      tell = createTeller();
    } else if (/[<>]/.test(piece) && !piece.startsWith("#")) show(piece);
  }
  if (end < whole.length) show(HIDDEN);
  return shown.join(" ") as ToldCommand;
}

/** Takes the words of one command in their order. */
function createTeller(): Tell {
  /** The words that would be harmless at the next place; null where that is any program. */
  let expected: ReadonlySet<string> | null = null;
  return (word) => {
    if (word.startsWith("-")) {
      // What follows may be the option's value.
      expected = NOTHING;
      return toldOption(word);
    }
    if (expected !== null) {
      if (expected.has(word)) return word;
      expected = NOTHING;
      return HIDDEN;
    }
    if (/^\w+=/.test(word)) return HIDDEN;
    const name = word.replace(PROGRAM_FOLDER, "");
    const actions = PROGRAMS.get(name);
    if (!WRAPPERS.has(name)) expected = actions ?? NOTHING;
    return actions || WRAPPERS.has(name) ? name : HIDDEN;
  };
}

const PROGRAM_FOLDER = /^(?:(?:\/usr(?:\/local)?|\/opt\/homebrew)?\/s?bin|(?:\.\/)?node_modules\/\.bin)\//;

const NOTHING: ReadonlySet<string> = new Set();

/** A single letter tells nothing, and neither does a known name; what is glued to them does. */
function toldOption(word: string): string {
  const [letter = "", rest = ""] = [word.slice(0, 2), word.slice(2)];
  if (letter !== "--") return rest === "" ? word : letter + HIDDEN;
  const [name = ""] = rest.split("=", 1);
  if (!TOLD_OPTIONS.has(name)) return `--${HIDDEN}`;
  return name === rest ? word : `--${name}=${HIDDEN}`;
}

/** What may be told of the command in a tool call's input; undefined where there is none. */
export function tellToolInput(input: string): ToldCommand | undefined {
  const { fields } = readToolInputFields(input);
  const given = COMMAND_INPUT_KEYS.flatMap((key) => fields.filter(([name]) => name === key))[0];
  const command = given ? tellValue(given[1]) : tellCommand(fields.length > 0 ? "" : input);
  return command === "" || command === HIDDEN ? undefined : command;
}

function tellValue(value: ToolInputValue): ToldCommand {
  if (value.kind !== "list") return tellCommand(value.text);
  const { items } = value;
  // A shell that is given a line, as in ["bash", "-lc", "ls"].
  const isShellCall = items.length === 3 && /^-l?c$/.test(items[1] ?? "");
  if (isShellCall) return tellCommand(items[2] ?? "");
  return tellCommand(items.map((item) => (/^[\w./=-]+$/.test(item) ? item : "''")).join(" "));
}
