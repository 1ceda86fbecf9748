import { basename, dirname, isAbsolute, normalize, relative, resolve } from "node:path";
import type { Word, WordPart } from "unbash";
import { isWithin } from "../folders/work-folders";
import type { Touch } from "./effects";
import { findByPattern, patternToRegExp } from "./patterns";
import { isOfProcess, isThere } from "./real-path";
import type { Arguments, Place } from "./shell-place";
import { ANY, DIGITS, isKnown } from "./variables";

const MAX_TEXTS = 500;
/** Of a text that is put together; what is written out may be longer. */
const MAX_LENGTH = 100_000;
/** Of a value whose ends are looked at letter by letter. */
const MAX_CUT = 500;
const UNKNOWN: readonly Arguments[] = [[null]];

interface Known extends Pick<Place, "variables" | "environment" | "folders" | "filled" | "step"> {
  /** What the line has done so far. */
  readonly touches: readonly Touch[];
}

/** Works out without running anything which texts a word may stand for. Patterns of file names stay as they are. */
export function textsOf(word: Word, known: Known): readonly string[] {
  const texts = word.parts ? joined(word.parts, known) : [word.value];
  // Braces come first: what stands between them may begin with it as well.
  const written = word.parts?.map(({ text }) => text).join("") ?? word.text;
  if (!written.startsWith("~")) return texts;
  const { HOME } = known.environment;
  // "~name" is another person's folder.
  if (HOME === undefined || !/^~(?:\/|$)/.test(written)) return [ANY];
  return texts.map((text) => HOME + text.slice(1));
}

/** Behind a variable zsh takes this for a part of it, or for what to make of it: "$name[2,-1]", "$name:h". */
const GOES_ON = /^(?::[a-z&]|\[)/i;

function joined(parts: readonly WordPart[], known: Known): readonly string[] {
  let texts: readonly string[] = [""];
  for (const [at, part] of parts.entries()) {
    const isOther = part.type === "SimpleExpansion" && GOES_ON.test(parts[at + 1]?.text ?? "");
    const next = isOther ? [ANY] : textsOfPart(part, known);
    if (texts.length * next.length > MAX_TEXTS) return [ANY];
    texts = texts.flatMap((text) => next.map((more) => text + more));
    if (texts.some((text) => text.length > MAX_LENGTH)) return [ANY];
  }
  return texts;
}

/** How AI apps write a text of several lines. Old shells go wrong about quotes in it. */
const WRITTEN_OUT = /^"\$\(cat <<'(\w+)'\n((?:(?!\1\n)[^\n'"`\\$]*\n)*)\1[ \n]*\)"$/;

/** The text for which a part of a word stands that is written like that. */
export const writtenOut = ({ type, text }: WordPart): string | undefined =>
  type === "DoubleQuoted" ? WRITTEN_OUT.exec(text)?.[2]?.replace(/\n+$/, "") : undefined;

function textsOfPart(part: WordPart, known: Known): readonly string[] {
  const written = writtenOut(part);
  if (written !== undefined) return [written];
  const valuesOf = (name: string) => (name === "PWD" ? known.folders : known.variables.of(name));
  switch (part.type) {
    case "Literal":
    case "SingleQuoted":
    case "AnsiCQuoted":
    case "Glob":
      return [part.value];
    case "DoubleQuoted":
    case "LocaleString":
      return joined(part.parts, known);
    case "SimpleExpansion":
      return /^\$[?#$!]$/.test(part.text) ? [DIGITS] : valuesOf(part.text.slice(1));
    case "ArithmeticExpansion":
      return [DIGITS];
    case "ProcessSubstitution":
      // What the commands in it do is looked at for itself.
      return ["/dev/null"];
    case "ParameterExpansion": {
      const { prefix, index, operation, parameter } = part;
      if (prefix === "#") return [DIGITS];
      if (prefix || index) return [ANY];
      const values = valuesOf(parameter);
      if (operation?.type === "Remove") {
        const ends = textsOf(operation.operand, known);
        return values.flatMap((value) => ends.map((end) => without(value, end, operation.operator)));
      }
      if (operation && operation.type !== "Default") return [ANY];
      if (!operation || operation.operator.includes("?")) return values;
      // Either the value or what stands in for it.
      return [...(operation.operator.includes("+") ? [""] : values), ...textsOf(operation.operand, known)];
    }
    default:
      return [ANY];
  }
}

/** What "${name%end}" and its like leave of a value. */
function without(value: string, end: string, operator: "#" | "##" | "%" | "%%"): string {
  if (!isKnown(value + end) || value.length > MAX_CUT || /[?[\\]|\*.*\*/s.test(end)) return ANY;
  const fits = new RegExp(`^${end.replace(/[.+^${}()|\]]/g, "\\$&").replaceAll("*", ".*")}$`, "s");
  const rests = Array.from(
    { length: value.length + 1 },
    (_, at) => [value.slice(0, at), value.slice(at)] as const,
  );
  const isFront = operator.startsWith("#");
  const left = rests
    .filter(([front, back]) => fits.test(isFront ? front : back))
    .map(([front, back]) => (isFront ? back : front))
    .sort((one, other) => other.length - one.length);
  return left.at(operator.length === 1 ? 0 : -1) ?? value;
}

/** "a{b,c}" is two words; null for braces within braces and the like. */
function withoutBraces(parts: readonly WordPart[]): readonly (readonly WordPart[])[] | null {
  let rows: readonly (readonly WordPart[])[] = [[]];
  for (const part of parts) {
    const isList = /^\{[^{}$`'"\\*?[]*,[^{}$`'"\\*?[]*\}$/.test(part.text);
    if (part.type === "BraceExpansion" && !isList) return null;
    const values = part.type === "BraceExpansion" ? part.text.slice(1, -1).split(",") : null;
    const next = values?.map((value) => ({
      type: "Literal" as const,
      pos: 0,
      end: 0,
      value,
      text: value,
    })) ?? [part];
    if (rows.length * next.length > MAX_TEXTS) return null;
    rows = rows.flatMap((row) => next.map((more) => [...row, more]));
  }
  return rows;
}

const isOpen = ({ type }: WordPart) => /^(?:SimpleExpansion|ParameterExpansion|CommandExpansion)$/.test(type);

/**
 * The words that a command gets for one that is written, once for each thing that it may stand for: a variable may have
 * one of several values, while a pattern becomes all files that fit it.
 */
export function wordsOf(word: Word, known: Known): readonly Arguments[] {
  const { parts } = word;
  if (!parts) return textsOf(word, known).map((text) => [text]);
  // Within quotes, too, these are several words.
  const isList =
    /\$[@*]|\$\{[@*]|\[[@*]\]/.test(word.text) || parts.some(({ type }) => type === "ExtendedGlob");
  const each = isList ? null : withoutBraces(parts);
  if (!each) return UNKNOWN;
  let rows: readonly Arguments[] = [[]];
  for (const one of each) {
    const texts = textsOf({ ...word, parts: one }, known);
    if (rows.length * texts.length > MAX_TEXTS) return UNKNOWN;
    // Without quotes the shell splits a value, and takes it for a pattern.
    const isSplit = (text: string) => text.includes(ANY) || /[\s*?[]/.test(text);
    if (parts.some(isOpen) && texts.some(isSplit)) return UNKNOWN;
    // Nothing at all is no word, unless quotes make it one.
    const isQuoted = one.some(({ type }) => /Quoted$|^LocaleString$/.test(type));
    const isPattern = one.some(({ type }) => type === "Glob");
    const found = texts.flatMap((text): readonly Arguments[] =>
      text === "" && !isQuoted ? [[]] : isPattern ? filesFor(text, known) : [[text]],
    );
    if (rows.length * found.length > MAX_TEXTS) return UNKNOWN;
    rows = rows.flatMap((row) => found.map((more) => [...row, ...more]));
  }
  return rows;
}

/** What the line itself has put there, which a pattern finds by then. */
function madeFor(pattern: string, folder: string, { touches, step }: Known): readonly string[] {
  const made = touches.filter(({ act }) => act === "edit");
  if (made.length === 0) return [];
  step(made.length);
  const fits = patternToRegExp(normalize(pattern).replace(/\/$/, ""));
  const isHidden = (path: string) => basename(path).startsWith(".") && !basename(pattern).startsWith(".");
  const found = new Set<string>();
  for (const { path } of made)
    for (let place = resolve(path ?? folder); !isThere(place); place = dirname(place)) {
      const name = isAbsolute(pattern) ? place : relative(folder, place);
      if (fits.test(name) && !isHidden(name)) found.add(isAbsolute(pattern) ? name : `${folder}/${name}`);
    }
  return [...found];
}

/** The words for a pattern, in each folder and order in which they may come. */
function filesFor(pattern: string, known: Known): readonly Arguments[] {
  const { folders, variables, filled } = known;
  // It may stand for folders within folders, or for letters that are not looked up here.
  if (!isKnown(pattern) || /\*\*|\[[^\]]*[[\\]|\[\^/.test(pattern)) return UNKNOWN;
  const rows: Arguments[] = [];
  for (const folder of folders) {
    const start = resolve(folder, /^(?:[^*?[/]*\/)*/.exec(pattern)?.[0] ?? "");
    const isFilled = filled.some((path) => isWithin(path, start) || isWithin(start, path));
    const before = findByPattern(pattern, folder);
    const found = before && [...before, ...madeFor(pattern, folder, known)];
    // A file may have the name of an option, and what stands there for a process is another for each.
    const isOdd = (path: string) =>
      (!pattern.includes("/") && basename(path).startsWith("-")) || isOfProcess(path);
    if (!found || found.some(isOdd)) return UNKNOWN;
    const paths = isAbsolute(pattern) ? found : found.map((path) => path.slice(folder.length + 1));
    const ordered = [paths.toSorted(), paths.toSorted((one, other) => one.localeCompare(other))];
    if (paths.length === 0) rows.push([pattern], ...(variables.dropsPatterns ? [[]] : []));
    else {
      const orders = ordered.slice(0, ordered[0]?.at(-1) === ordered[1]?.at(-1) ? 1 : 2);
      // The pattern itself stands for what the line has put there.
      rows.push(...orders.map((names) => (isFilled ? [pattern, ...names] : names)));
    }
  }
  return [...new Map(rows.map((row) => [row.join("\n"), row])).values()];
}
