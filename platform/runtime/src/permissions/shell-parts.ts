import { dirname } from "node:path";
import { LISTS_OF_ZSH } from "@mivo/shared/tools/shell-variables";
import {
  type Assignment,
  type Command,
  forEachChild,
  type Redirection,
  type SyntaxNode,
  type Word,
} from "unbash";
import { hostOf } from "./effects";
import { pathFrom } from "./real-path";
import { type Arguments, type Input, NO_INPUT, type Place, replace, spoil, touch } from "./shell-place";
import { textsOf, wordsOf, writtenOut } from "./shell-words";
import { ANY, DIGITS, isKnown } from "./variables";

/** Commands that leave a file empty to which they write. */
const SILENT =
  /^(?:(?::|true|false|test|\[|cd|exec|sleep|wait|touch|mkdir|cp|mv|rm|ln|chmod)(?: .*)?|cat \/dev\/null|(?:echo -n|printf) ?)?$/s;

/** To zsh there is a variable behind it. */
const ODD_VARIABLE = /(?:^|[^\\])(?:\\\\)*\$[~^=+]/;

/** What the shell works out and puts in its place. */
const FILLS_IN = /^(?:(?:Simple|Parameter|Command|Arithmetic)Expansion|ArithmeticCommand)$/;

/** Whether a shell may take a file's name for a connection, as far as it is known. */
function mayReachOut(path: string): boolean {
  const [start = ""] = path.split(ANY);
  return (
    start !== path && ["/dev/tcp/", "/dev/udp/"].some((way) => way.startsWith(start) || start.startsWith(way))
  );
}

/** Takes in the parts of commands: their words, settings and redirections. `aside` runs what stands within them. */
export function createParts(place: Place, aside: (node: SyntaxNode) => void) {
  const { effects, variables } = place;
  const known = () => ({ ...place, touches: effects.touches });
  const wordsFor = (word: Word): Arguments => wordsOf(word, known()).flat();

  /** Runs what stands within words, and looks for what else may happen while they are worked out. */
  function look(node: SyntaxNode): void {
    place.step();
    if (node.type === "DoubleQuoted" && writtenOut(node) !== undefined) return;
    if (FILLS_IN.test(node.type) && !/^\$[?#$!]$/.test("text" in node ? node.text : ""))
      effects.isFilledIn = true;
    // To zsh there may be code in it.
    if (node.type === "ExtendedGlob") spoil(place);
    const isPlain = node.type === "Literal" || (node.type === "Word" && !node.parts);
    if (isPlain && ODD_VARIABLE.test(node.text)) spoil(place);
    if (node.type === "CommandExpansion" || node.type === "ProcessSubstitution") {
      if (node.script) aside(node.script);
      else spoil(place);
      return;
    }
    if (node.type === "ArithmeticExpansion") {
      const text = node.text.startsWith("$[") ? node.text.slice(2, -1) : node.text.slice(3, -2);
      if (!variables.isNumber(text)) spoil(place);
    }
    if (node.type === "ArithmeticWord" && !variables.isNumber(node.value)) spoil(place);
    if (node.type === "ArithmeticBinary" && /^[^=!<>]*(?:<<|>>)?=$/.test(node.operator)) reckon(node.left);
    if (node.type === "ArithmeticUnary" && /^(?:\+\+|--)$/.test(node.operator)) reckon(node.operand);
    if (node.type === "ArithmeticCommand" && !variables.isNumber(node.body)) spoil(place);
    if (node.type === "TestBinary" && /^-(?:eq|ne|lt|le|gt|ge)$/.test(node.operator))
      for (const side of [node.left, node.right]) {
        if (!variables.isNumber(side.text)) spoil(place);
        // There, too, it is a variable.
        if (/[a-z_]/i.test(side.text)) effects.isFilledIn = true;
      }
    if (node.type === "TestUnary" && /^-[vR]$/.test(node.operator)) spoil(place);
    if (node.type === "ParameterExpansion") {
      const { index, operation, parameter, prefix } = node;
      // It looks up what stands in the variable, which may be more than a name.
      if (prefix === "!" && !variables.of(parameter).every((name) => /^\w+$/.test(name))) spoil(place);
      if (index && !/^[@*]$/.test(index.text) && !variables.isNumber(index.text)) spoil(place);
      // Other shells know more, such as ways to run what a variable holds.
      if (!/^(?:\w+|[@*#?$!-])$/.test(parameter) || /^(?:Transform|Unknown)$/.test(operation?.type ?? ""))
        spoil(place);
      // Zsh gives it that value.
      if (operation?.type === "Slice" && operation.length?.text.startsWith("=")) spoil(place);
      if (index && operation?.type === "Default") fillList(parameter);
      if (operation?.type === "Slice")
        for (const part of [operation.offset, operation.length])
          if (part && !variables.isNumber(part.text)) spoil(place);
      if (operation?.type === "Default" && operation.operator.includes("="))
        variables.give(parameter, textsOf(operation.operand, known()), true);
    }
    forEachChild(node, look);
  }

  function fillList(name: string): void {
    if (LISTS_OF_ZSH.test(name)) spoil(place);
  }

  /** From now on it holds a number. */
  function reckon(node: SyntaxNode): void {
    if (node.type === "ArithmeticWord" && /^\w+$/.test(node.value))
      variables.give(node.value, [DIGITS], true);
  }

  function readRedirect(redirect: Redirection): void {
    look(redirect);
    // The text for a program is no file.
    if (redirect.type !== "Redirect" || !redirect.target) return;
    const { operator, target } = redirect;
    if (/&$/.test(operator) && /^(?:\d+|-)$/.test(target.value)) return;
    if (textsOf(target, known()).some(mayReachOut)) effects.hosts.push(null);
    for (const path of wordsFor(target)) {
      const [, host] = /^\/dev\/(?:tcp|udp)\/([^/]+)/.exec(path ?? "") ?? [];
      if (host !== undefined) effects.hosts.push(hostOf(host));
      else {
        if (operator.includes("<")) touch(place, "read", path);
        if (operator !== "<") touch(place, "edit", path);
      }
    }
  }

  const emptied = (redirect: Redirection): Arguments =>
    redirect.type === "Redirect" && /^(?:&?>|>\|)$/.test(redirect.operator) && redirect.target
      ? wordsFor(redirect.target)
      : [];

  function inputOf(redirects: readonly Redirection[]): Input {
    const last = redirects.findLast(({ operator }) => operator.startsWith("<"));
    if (!last) return place.input;
    if (last.type === "HereDoc")
      return { ...NO_INPUT, isGiven: true, text: last.body.parts ? null : last.body.text };
    const [text = ANY, ...others] = last.target ? textsOf(last.target, known()) : [];
    const isPlain = others.length === 0 && isKnown(text);
    if (last.type === "HereString") return { ...NO_INPUT, isGiven: true, text: isPlain ? text : null };
    // It may turn out to be no file.
    return { ...NO_INPUT, file: isPlain ? text : null };
  }

  function assign(assignment: Assignment): readonly string[] {
    const { name, value, append, index } = assignment;
    look(assignment);
    const places =
      value.type === "ArrayValue" ? value.elements.map(({ text }) => /^\[(.*?)\]\+?=/s.exec(text)) : [];
    if (index || value.type === "ArrayValue") fillList(name);
    for (const at of [index?.text, ...places.map((found) => found?.[1])])
      if (at !== undefined && !variables.isNumber(at)) spoil(place);
    const texts = value.type === "Word" && !append && !index ? textsOf(value, known()) : [ANY];
    variables.give(name, texts);
    return texts;
  }

  function readRedirects({ redirects }: Command, rows: readonly Arguments[]): void {
    const isSilent = rows.some((row) => {
      const text = row.map((word) => word ?? ANY).join(" ");
      return SILENT.test(text) || (text === "cat" && inputOf(redirects).file === "/dev/null");
    });
    // It is emptied before a command can read it.
    const isRead = (path: string | null) => path !== null && rows.some((row) => row.includes(path));
    for (const redirect of redirects) {
      readRedirect(redirect);
      for (const path of emptied(redirect)) if (isSilent || isRead(path)) replace(path, place, true);
    }
  }

  const wordsOfCommand = ({ name, args }: Command): Arguments =>
    [name, ...args].flatMap((word) => (word?.type === "Word" ? wordsFor(word) : [null]));

  function readArgument(word: Word | Assignment): readonly Arguments[] {
    if (word.type === "Word") {
      look(word);
      const rows = wordsOf(word, known());
      if (word.parts?.some(({ type }) => type === "Glob"))
        for (const path of rows.flat())
          for (const folder of place.folders) effects.listed.add(dirname(pathFrom(folder, path ?? "")));
      return rows;
    }
    // Such as "export NAME=value".
    const texts = assign(word);
    return texts.map((text) => [`${word.name}=${text}`]);
  }

  /** Each row of words that a command may become. */
  function rowsOf({ name, args }: Command): readonly Arguments[] {
    let rows: readonly Arguments[] = [[]];
    for (const each of name ? [name, ...args].map(readArgument) : [])
      rows = rows.flatMap((row) =>
        each.map((more) => {
          place.step();
          return [...row, ...more];
        }),
      );
    return rows;
  }

  return { look, assign, readRedirect, readRedirects, inputOf, wordsFor, wordsOfCommand, rowsOf };
}
