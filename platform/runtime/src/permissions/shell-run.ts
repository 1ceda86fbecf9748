import { accessSync, constants } from "node:fs";
import {
  type AndOr,
  type Assignment,
  type Case,
  type Command,
  type CompoundList,
  forEachChild,
  type If,
  type ParsedScript,
  type Pipeline,
  parse,
  type Redirection,
  type Script,
  type SyntaxNode,
  type Word,
} from "unbash";
import { isFolder } from "../folders/own-folders";
import { hostOf } from "./effects";
import { listedBy, runProgram } from "./program-effects";
import {
  type Arguments,
  type Found,
  hasChanged,
  type Input,
  NO_INPUT,
  type Place,
  touch,
} from "./shell-place";
import { textsOf, wordsOf } from "./shell-words";
import { ANY, isKnown } from "./variables";

const MAX_NESTING = 12;
const MAX_FOLDERS = 64;
/** How often a loop is gone through until nothing new comes of it. */
const MAX_ROUNDS = 5;
const MAX_LENGTH = 200_000;
const MAX_INNER = 2000;

/** Ends the reading of a line that would take too long. */
export class TooMuch extends Error {}

function canEnter(folder: string): boolean {
  try {
    accessSync(folder, constants.X_OK);
    return isFolder(folder);
  } catch {
    return false;
  }
}

/** A command whose output has nowhere to go does not run. */
const cannotFail = (redirect: Redirection): boolean =>
  redirect.type === "Redirect" && /^(?:\/dev\/null|[12])$/.test(redirect.target?.value ?? "");

/** Where others see a comment or an error zsh goes on with a pattern, or runs a command for a file. */
const OF_ZSH = /\(\s*#|(?<![\w+\]])=\(|=\([^)]*[^$(]\(/;

/** What the shell works out and puts in its place. */
const FILLS_IN = /^(?:(?:Simple|Parameter|Command|Arithmetic)Expansion|ArithmeticCommand)$/;

type Folders = readonly string[];
/** In which folders the shell may be where a command has succeeded, and where it has failed. None: it never has. */
interface After {
  readonly done: Folders;
  readonly failed: Folders;
}

const both = (...lists: readonly Folders[]): Folders => [...new Set(lists.flat())];
const after = (folders: Folders): After => ({ done: folders, failed: folders });
const anyway = ({ done, failed }: After): Folders => both(done, failed);

type Functions = Map<string, { readonly body: SyntaxNode; readonly isSure: boolean }>;

/** Takes in a line that stands in another one so many times over. `isOwn`: its shell's folder ends with it. */
export function readLine(
  line: string,
  isOwn: boolean,
  outer: Place,
  functions: Functions,
  depth: number,
): void {
  // Each takes the parser longer than all other text.
  const inner = line.match(/[$<>]\(/g)?.length ?? 0;
  if (depth > MAX_NESTING || line.length > MAX_LENGTH || inner > MAX_INNER) throw new TooMuch();
  if (OF_ZSH.test(line)) outer.effects.isOpaque = true;
  const shell = createShell(outer, functions, depth);
  const folders = shell.run(parse(line));
  if (!isOwn) outer.folders = folders;
}

/** Goes through the commands of a line in their order. */
function createShell(outer: Place, functions: Functions, depth: number) {
  const { effects, variables, environment } = outer;
  const place: Place = {
    ...outer,
    readLine: (line, isOwn) => readLine(line, isOwn, place, functions, depth + 1),
    run: (words) => runProgram(words, place),
  };
  const spoil = () => {
    effects.isOpaque = true;
  };
  const known = () => ({ variables, environment, folders: place.folders });
  /** Everything that is gone through now is certain to run, here and once. */
  let isSure = depth === 0;
  /** What may run at any time from where it is given, and at the end. */
  const traps: string[] = [];
  let calls = 0;

  function within<T>(sure: boolean, run: () => T): T {
    const before = isSure;
    isSure = before && sure;
    try {
      return run();
    } finally {
      isSure = before;
    }
  }

  /** In a shell of its own, whose folder and variables end with it. */
  function aside(node: SyntaxNode): void {
    const before = place.folders;
    within(false, () => run(node));
    place.folders = before;
  }

  /** In a shell of its own or in this one: shells differ in that. */
  function asideOrHere(node: SyntaxNode): After {
    const before = place.folders;
    const ends = within(false, () => anyway(run(node)));
    place.folders = before;
    return after(both(before, ends));
  }

  function startFrom(folders: Folders): void {
    // Where nothing can follow it is read all the same.
    if (folders.length > 0) place.folders = folders;
    if (folders.length > MAX_FOLDERS) throw new TooMuch();
  }

  function inTurn(nodes: readonly SyntaxNode[]): After {
    let last = after(place.folders);
    for (const node of nodes) {
      startFrom(anyway(last));
      last = run(node);
    }
    return last;
  }

  /** Whatever a part of the line does comes around until nothing is new. */
  function repeat(round: () => After): After {
    return within(false, () => {
      let seen = place.folders;
      for (let at = 0; at < MAX_ROUNDS; at += 1) {
        const changes = variables.changes;
        const now = both(seen, anyway(round()));
        if (now.length === seen.length && changes === variables.changes) return after(now);
        seen = now;
        startFrom(now);
      }
      spoil();
      return after(seen);
    });
  }

  function run(node: SyntaxNode): After {
    place.step();
    switch (node.type) {
      case "Script":
        if ("errors" in node && node.errors?.length) spoil();
        return inTurn(node.commands);
      case "CompoundList":
        return inTurn(node.commands);
      case "Statement":
        if (!node.background) return run(node.command);
        return withInput(NO_INPUT, () => asideOrHere(node.command));
      case "AndOr":
        return runAndOr(node);
      case "Pipeline":
        return runPipeline(node);
      case "Subshell":
        aside(node.body);
        return after(place.folders);
      case "BraceGroup":
        return run(node.body);
      case "Redirected": {
        for (const redirect of node.redirects) readRedirect(redirect);
        return withInput(inputOf(node.redirects), () => run(node.command));
      }
      case "If":
        return runIf(node);
      case "For":
      case "Select": {
        for (const word of node.wordlist ?? [null]) {
          if (word) look(word);
          const words = word ? wordsOf(word, known()).flat() : [null];
          variables.give(
            node.name.value,
            words.map((text) => text ?? ANY),
          );
        }
        return repeat(() => run(node.body));
      }
      case "While":
        return repeat(() => {
          const test = run(node.clause);
          startFrom(both(test.done, test.failed));
          return after(both(test.failed, anyway(run(node.body))));
        });
      case "ArithmeticFor":
        for (const part of [node.initialize, node.test, node.update]) if (part) look(part);
        return repeat(() => run(node.body));
      case "Case":
        return runCase(node);
      case "Function":
        // It may be called later, also by what is read no more.
        aside(node.body);
        functions.set(node.name.value, { body: node.body, isSure });
        return after(place.folders);
      case "Command":
        return runCommand(node);
      case "TestCommand":
      case "ArithmeticCommand":
        look(node);
        return after(place.folders);
      default:
        spoil();
        forEachChild(node, run);
        return after(place.folders);
    }
  }

  function runAndOr({ commands, operators }: AndOr): After {
    const [first, ...rest] = commands;
    let last = first ? run(first) : after(place.folders);
    rest.forEach((command, index) => {
      const isAnd = operators[index] === "&&";
      startFrom(isAnd ? last.done : last.failed);
      const next = within(false, () => run(command));
      last = isAnd
        ? { done: next.done, failed: both(last.failed, next.failed) }
        : { done: both(last.done, next.done), failed: next.failed };
    });
    return last;
  }

  function runPipeline({ commands, prefixes }: Pipeline): After {
    const [only] = commands;
    if (only && commands.length === 1) {
      const { done, failed } = run(only);
      const isTurned = prefixes.filter(({ type }) => type === "Negation").length % 2 === 1;
      return isTurned ? { done: failed, failed: done } : { done, failed };
    }
    let listed: Found | null = null;
    let last = after(place.folders);
    commands.forEach((command, index) => {
      const input = index > 0 ? { ...NO_INPUT, isGiven: true, listed } : place.input;
      last = withInput(input, () => asideOrHere(command));
      listed = command.type === "Command" ? listedBy(wordsOfCommand(command), listed, place) : null;
    });
    return last;
  }

  function runIf({ clause, then, elif, else: otherwise }: If): After {
    let ends: Folders = [];
    let test = run(clause);
    const branch = (folders: Folders, body: CompoundList) => {
      startFrom(folders);
      ends = both(ends, anyway(within(false, () => run(body))));
    };
    branch(test.done, then);
    for (const part of elif) {
      startFrom(test.failed);
      test = within(false, () => run(part.clause));
      branch(test.done, part.then);
    }
    if (otherwise) branch(test.failed, otherwise);
    else ends = both(ends, test.failed);
    return after(ends);
  }

  function runCase({ word, items }: Case): After {
    look(word);
    const start = place.folders;
    let ends = start;
    for (const { pattern, body } of items) {
      pattern.forEach(look);
      startFrom(start);
      ends = both(ends, anyway(within(false, () => run(body))));
    }
    return after(ends);
  }

  /** Runs what stands within words, and looks for what else may happen while they are worked out. */
  function look(node: SyntaxNode): void {
    place.step();
    if (FILLS_IN.test(node.type) && !/^\$[?#$!]$/.test("text" in node ? node.text : ""))
      effects.isFilledIn = true;
    // To zsh there may be code in it.
    if (node.type === "ExtendedGlob") spoil();
    if (node.type === "CommandExpansion" || node.type === "ProcessSubstitution") {
      if (node.script) aside(node.script);
      else spoil();
      return;
    }
    if (node.type === "ArithmeticExpansion" && !variables.isNumber(node.text.slice(3, -2))) spoil();
    if (node.type === "ArithmeticCommand" && !variables.isNumber(node.body)) spoil();
    if (node.type === "TestBinary" && /^-(?:eq|ne|lt|le|gt|ge)$/.test(node.operator))
      for (const side of [node.left, node.right]) {
        if (!variables.isNumber(side.text)) spoil();
        // There, too, it is a variable.
        if (/[a-z_]/i.test(side.text)) effects.isFilledIn = true;
      }
    if (node.type === "TestUnary" && /^-[vR]$/.test(node.operator)) spoil();
    if (node.type === "ParameterExpansion") {
      const { index, operation, parameter } = node;
      if (index && !/^[@*]$/.test(index.text) && !variables.isNumber(index.text)) spoil();
      // Other shells know more, such as ways to run what a variable holds.
      if (!/^(?:\w+|[@*#?$!-])$/.test(parameter) || /^(?:Transform|Unknown)$/.test(operation?.type ?? ""))
        spoil();
      if (operation?.type === "Slice")
        for (const part of [operation.offset, operation.length])
          if (part && !variables.isNumber(part.text)) spoil();
      if (operation?.type === "Default" && operation.operator.includes("="))
        variables.give(parameter, textsOf(operation.operand, known()));
    }
    forEachChild(node, look);
  }

  function readRedirect(redirect: Redirection): void {
    look(redirect);
    // The text for a program is no file.
    if (redirect.type !== "Redirect" || !redirect.target) return;
    const { operator, target } = redirect;
    if (/&$/.test(operator) && /^(?:\d+|-)$/.test(target.value)) return;
    for (const path of wordsOf(target, known()).flat()) {
      const [, host] = /^\/dev\/(?:tcp|udp)\/([^/]+)/.exec(path ?? "") ?? [];
      if (host !== undefined) effects.hosts.push(hostOf(host));
      else {
        if (operator.includes("<")) touch(place, "read", path);
        if (operator !== "<") touch(place, "edit", path);
      }
    }
  }

  function withInput<T>(input: Input, run: () => T): T {
    const before = place.input;
    place.input = input;
    try {
      return run();
    } finally {
      place.input = before;
    }
  }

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

  function assign(assignment: Assignment, isLasting: boolean): readonly string[] {
    const { name, value, append, index } = assignment;
    look(assignment);
    if (index && !variables.isNumber(index.text)) spoil();
    const texts = value.type === "Word" && !append && !index ? textsOf(value, known()) : [ANY];
    variables.give(name, texts, isLasting && isSure && traps.length === 0);
    return texts;
  }

  function runCommand(command: Command): After {
    for (const part of command.prefix)
      if (part.type === "Assignment") {
        assign(part, command.name === undefined);
        if (command.name) variables.handOn(part.name);
      }
    for (const redirect of command.redirects) readRedirect(redirect);
    if (!command.name) return after(place.folders);
    const words = [command.name, ...command.args].map(readArgument);
    const start = place.folders;
    const changed = hasChanged(place);
    const ends = withInput(inputOf(command.redirects), () =>
      everyRow(words).map((row) => runRow(row, start)),
    );
    const folders = both(...ends);
    place.folders = start;
    const [name] = words[0]?.[0] ?? [];
    // It ends the shell here, and what follows runs only where it was not reached.
    const isExit = name === "exit" && command.args.length < 2 && command.redirects.length === 0;
    if (isExit && command.args.every(({ text }) => /^\d+$/.test(text)) && !functions.has(name))
      return after([]);
    const hasGone = folders.length !== start.length || folders.some((folder) => !start.includes(folder));
    if (!hasGone) return after(start);
    const isCertain = !changed && command.redirects.every(cannotFail) && folders.every(canEnter);
    return { done: folders, failed: isCertain ? [] : start };
  }

  const wordsOfCommand = ({ name, args }: Command): Arguments =>
    [name, ...args].flatMap((word) => (word?.type === "Word" ? wordsOf(word, known()).flat() : [null]));

  function readArgument(word: Word | Assignment): readonly Arguments[] {
    if (word.type === "Word") {
      look(word);
      return wordsOf(word, known());
    }
    // Such as "export NAME=value".
    const texts = assign(word, false);
    return texts.map((text) => [`${word.name}=${text}`]);
  }

  /** Each command that the words may become. */
  function everyRow(words: readonly (readonly Arguments[])[]): readonly Arguments[] {
    let rows: readonly Arguments[] = [[]];
    for (const each of words) {
      rows = rows.flatMap((row) =>
        each.map((more) => {
          place.step();
          return [...row, ...more];
        }),
      );
    }
    return rows;
  }

  function runRow(row: Arguments, start: Folders): Folders {
    place.step();
    place.folders = start;
    const [program = null, ...args] = row;
    const called = program === null ? undefined : functions.get(program);
    if (program === "trap") {
      const [text = "", ...signals] = args[0] === "--" ? args.slice(1) : args;
      if (text === null || !isKnown(text) || /^-./.test(text) || signals.includes(null)) spoil();
      else if (!/^-?$/.test(text)) traps.push(text);
      return start;
    }
    if (called) {
      if (++calls > MAX_NESTING) spoil();
      else within(false, () => startFrom(anyway(run(called.body))));
      calls -= 1;
      if (called.isSure) return place.folders;
    }
    const here = place.folders;
    runProgram(row, place);
    return called ? both(here, place.folders) : place.folders;
  }

  return {
    run(script: ParsedScript | Script): Folders {
      startFrom(anyway(run(script)));
      const start = place.folders;
      for (const text of traps) {
        startFrom(both(place.left, start));
        place.readLine(text, true);
      }
      return start;
    },
  };
}
