import { readArguments, rolesOf } from "./options";
import { type Arguments, type Place, spoil, touch } from "./shell-place";
import { isKnown } from "./variables";

// Programs that are given a script in a language of their own.

const SED = rolesOf({
  flags: "-nErsuz --quiet --silent --regexp-extended --separate --unbuffered --null-data --posix --debug",
  endings: "-i --in-place",
  texts: "-el --expression --line-length",
});

const LINE = /(?:\d+(?:~\d+)?|\$|\/(?:[^/\\\n]|\\.)*\/I?)/.source;
/** They neither touch files nor run anything. What is added or jumped to ends with its line. */
const COMMANDS = [
  /[dDgGhHlnNpPqQxz=]\s*\d*/,
  /[aic](?:[^\\\n]|\\[\s\S])*/,
  /[:btT][^;\n}]*/,
  /[{}]/,
  /[sy]([/|#,:@!%~+_])(?:(?!\1)[^\\\n]|\\[\s\S])*\1(?:(?!\1)[^\\\n]|\\[\s\S])*\1[gIiMmp\d]*/,
];
const SED_COMMAND = new RegExp(
  `(?:${LINE}(?:\\s*,\\s*[+~]?${LINE})?)?\\s*!?\\s*(?:${COMMANDS.map(({ source }) => source).join("|")})\\s*(?:;|\\n|$|(?=[{}])|(?<=\\{))`,
  "y",
);

function isQuietSed(script: string): boolean {
  for (let at = 0; at < script.length; at = SED_COMMAND.lastIndex) {
    const [gap = ""] = /^[\s;]*/.exec(script.slice(at)) ?? [];
    at += gap.length;
    if (at === script.length) return true;
    SED_COMMAND.lastIndex = at;
    if (!SED_COMMAND.test(script) || SED_COMMAND.lastIndex === at) return false;
  }
  return true;
}

export function runSed(args: Arguments, place: Place): void {
  const { given, operands, isClear, isOpen } = readArguments(args, SED);
  const scripts = given.filter(({ name }) => /^(?:e|expression)$/.test(name)).map(({ value }) => value);
  const edits = given.some(({ name }) => /^(?:i|in-place)$/.test(name));
  // On a Mac the ending of the copy is a word of its own.
  const own = scripts.length > 0 ? 0 : edits && operands[0] === "" ? 2 : 1;
  const isQuiet = [...scripts, ...operands.slice(0, own)].every(
    (script) => script !== null && isKnown(script) && isQuietSed(script),
  );
  if (!isClear || !isQuiet || isOpen) spoil(place);
  for (const path of operands.slice(own)) touch(place, edits ? "edit" : "read", path);
}

const AWK = rolesOf({ texts: "-Fv --field-separator --assign" });

export function runAwk(args: Arguments, place: Place): void {
  const { operands, isClear, isOpen } = readArguments(args, AWK);
  const [script = null, ...paths] = operands;
  // It may write behind ">", but compares before anything is printed.
  const isMighty = /system|getline|ARG[VC]|ENVIRON|[|@]|\bprint[\s\S]*>/.test(script ?? "|");
  if (!isClear || isOpen || isMighty) spoil(place);
  for (const path of paths) touch(place, "read", path);
}
