import { forEachChild, type ParsedScript, type SyntaxNode, type Word, type WordPart } from "unbash";
import { findByPattern } from "./patterns";

/** What a word may become when the line runs, one or several words; null where only the shell could tell. */
type Expansion = readonly string[] | null;

const MAX_VARIANTS = 64;
const MAX_DEPTH = 8;

/**
 * Works out words without running anything. A variable stands for everything that the line ever gives it, whatever the
 * order: a loop or a failed step may change that.
 */
export function createWords(script: ParsedScript, environment: Readonly<Record<string, string | undefined>>) {
  const given = new Map<string, (Word | null)[]>();
  const note = (name: string, value: Word | null) => given.set(name, [...(given.get(name) ?? []), value]);
  (function visit(node: SyntaxNode): void {
    if (node.type === "Assignment") {
      const isPlain = node.value.type === "Word" && !node.append && !node.index;
      note(node.name, isPlain ? (node.value as Word) : null);
    }
    if (node.type === "For" || node.type === "Select")
      for (const word of node.wordlist ?? [null]) note(node.name.value, word);
    // What these commands put into a variable comes from elsewhere.
    if (
      node.type === "Command" &&
      /^(read|mapfile|readarray|printf|getopts|let)$/.test(node.name?.value ?? "")
    )
      for (const word of node.args)
        if (word.type === "Word" && /^\w+$/.test(word.value)) note(word.value, null);
    forEachChild(node, visit);
  })(script);

  function valuesOf(name: string, depth: number): Expansion {
    const words = given.get(name);
    const inherited = environment[name];
    if (!words) return inherited === undefined ? null : [inherited];
    const values = words.map((word) => word && expandText(word, depth + 1));
    if (values.includes(null)) return null;
    return [...(inherited === undefined ? [] : [inherited]), ...values.flatMap((value) => value ?? [])];
  }

  /** The texts that a part may stand for; patterns of file names are left as they are written. */
  function textsOf(part: WordPart, depth: number): Expansion {
    switch (part.type) {
      case "Literal":
      case "SingleQuoted":
      case "AnsiCQuoted":
      case "Glob":
        return [part.value];
      case "DoubleQuoted":
      case "LocaleString":
        return joined(part.parts, depth);
      case "SimpleExpansion":
        return valuesOf(part.text.slice(1), depth);
      case "ParameterExpansion":
        return part.prefix || part.index || part.operation ? null : valuesOf(part.parameter, depth);
      case "BraceExpansion":
        return /^\{[^{}$`'"\\]*,[^{}$`'"\\]*\}$/.test(part.text) ? part.text.slice(1, -1).split(",") : null;
      default:
        return null;
    }
  }

  function joined(parts: readonly WordPart[], depth: number): Expansion {
    let texts: readonly string[] = [""];
    for (const part of parts) {
      const next = depth > MAX_DEPTH ? null : textsOf(part, depth);
      if (!next || texts.length * next.length > MAX_VARIANTS) return null;
      texts = texts.flatMap((text) => next.map((more) => text + more));
    }
    return texts;
  }

  /** The word's text, before the shell looks for files that fit it. */
  function expandText(word: Word, depth = 0): Expansion {
    const texts = word.parts ? joined(word.parts, depth) : [word.value];
    if (!texts || !word.text.startsWith("~")) return texts;
    const { HOME } = environment;
    // "~name" is another person's folder.
    if (HOME === undefined || !/^~(?:\/|$)/.test(word.text)) return null;
    return texts.map((text) => HOME + text.slice(1));
  }

  const isVariable = ({ type }: WordPart) => type === "SimpleExpansion" || type === "ParameterExpansion";

  return {
    text: (word: Word): Expansion => expandText(word),
    /** The words that the command gets, as seen from each of the folders that it may run in. */
    expand(word: Word, folders: readonly string[]): Expansion {
      const texts = expandText(word);
      if (!texts || !word.parts) return texts;
      // Without quotes the shell splits a value, and takes it for a pattern.
      if (word.parts.some(isVariable) && texts.some((text) => /[\s*?[]/.test(text))) return null;
      if (word.parts.some(({ type }) => type === "ExtendedGlob")) return null;
      if (!word.parts.some(({ type }) => type === "Glob")) return texts;
      // It may stand for folders within folders.
      if (texts.some((text) => text.includes("**"))) return null;
      const found = texts.flatMap((text) => folders.map((folder) => findByPattern(text, folder)));
      if (found.includes(null)) return null;
      return [...texts, ...found.flatMap((paths) => paths ?? [])];
    },
  };
}
export type Words = ReturnType<typeof createWords>;
