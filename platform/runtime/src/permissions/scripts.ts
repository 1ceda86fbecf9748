import { readArguments, rolesOf } from "./options";
import { isPlainAwk, isPlainSed } from "./plain-scripts";
import { type Arguments, isFound, type Place, replace, spoil, touch } from "./shell-place";
import { DIGITS, isKnown } from "./variables";

// Programs that are given a script in a language of their own.

const SED = rolesOf({
  flags: "-nErsuz --quiet --silent --regexp-extended --separate --unbuffered --null-data --posix --debug",
  endings: "-i --in-place",
  texts: "-el --expression --line-length",
});

export function runSed(args: Arguments, place: Place): void {
  const { given, operands, isClear, isOpen } = readArguments(args, SED);
  const scripts = given.filter(({ name }) => /^(?:e|expression)$/.test(name)).map(({ value }) => value);
  const edits = given.find(({ role }) => role === "endings");
  const ending = edits?.value ?? "";
  // On a Mac the ending of the copy is a word of its own.
  const own = scripts.length > 0 ? 0 : edits && ending === "" && operands[0] === "" ? 2 : 1;
  const isQuiet = [...scripts, ...operands.slice(0, own)].every((script) => {
    const text = script?.replaceAll(DIGITS, "0");
    return text !== undefined && isKnown(text) && !isFound(text, place) && isPlainSed(text);
  });
  // With these in its ending the copy gets any name, and lies anywhere.
  const isPlainEnding = isKnown(ending) && !/[*/]/.test(ending);
  if (!isClear || !isQuiet || isOpen || !isPlainEnding) spoil(place);
  const isEmptied = edits && /^(?:1,\$)?d$/.test(scripts[0] ?? operands[own - 1] ?? "");
  for (const path of operands.slice(own)) {
    touch(place, edits ? "edit" : "read", path);
    if (isEmptied) replace(path, place, true);
    if (ending !== "" && path !== null) touch(place, "edit", path + ending);
  }
}

const AWK = rolesOf({ texts: "-Fv --field-separator --assign" });

export function runAwk(args: Arguments, place: Place): void {
  const { operands, isClear, isOpen } = readArguments(args, AWK);
  const [script = null, ...paths] = operands;
  const isPlain = script !== null && !isFound(script, place) && isPlainAwk(script);
  if (!isClear || isOpen || !isPlain) spoil(place);
  for (const path of paths) touch(place, "read", path);
}
