import { accessSync, constants } from "node:fs";
import {
  type AndOr,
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
} from "unbash";
import { listedBy, runProgram } from "./program-effects";
import { leadsToFolder } from "./real-path";
import { createParts } from "./shell-parts";
import {
  type Arguments,
  type Found,
  hasChanged,
  type Input,
  NO_INPUT,
  type Place,
  spoil,
} from "./shell-place";
import { type After, after, anyway, both, isSame, NEVER, type State } from "./shell-state";
import { ANY, eitherOf, isKnown } from "./variables";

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
    return leadsToFolder(folder);
  } catch {
    return false;
  }
}

/** A command whose output has nowhere to go does not run. */
const cannotFail = (redirect: Redirection): boolean =>
  redirect.type === "Redirect" && /^(?:\/dev\/null|[12])$/.test(redirect.target?.value ?? "");

/** Where others see a comment or an error zsh goes on with a pattern, or runs a command for a file. */
const OF_ZSH = /\(\s*#|(?<![\w+\]])=\(|=\([^)]*[^$(]\(/;

/** Signals that come only where somebody ends the shell, or it ends by itself. */
const AT_THE_END = /^(?:EXIT|(?:SIG)?(?:INT|TERM|HUP|QUIT)|0|1|2|3|15)$/;

type Functions = Map<string, { readonly body: SyntaxNode; readonly isSure: boolean }>;

/**
 * Takes in a line that stands in another one so many times over. `isOwn`: its shell's folder ends with it. A shell that
 * starts anew knows no functions.
 */
export function readLine(
  line: string,
  isOwn: boolean,
  outer: Place,
  functions: Functions | null,
  depth: number,
): void {
  // Each takes the parser longer than all other text.
  const inner = line.match(/[$<>]\(/g)?.length ?? 0;
  if (depth > MAX_NESTING || line.length > MAX_LENGTH || inner > MAX_INNER) throw new TooMuch();
  if (OF_ZSH.test(line)) outer.effects.isOpaque = true;
  const shell = createShell(outer, functions, depth);
  const { folders } = shell.run(parse(line));
  if (!isOwn) outer.folders = folders;
}

/** Goes through the commands of a line in their order. */
function createShell(outer: Place, before: Functions | null, depth: number) {
  const functions: Functions = before ?? new Map();
  const { variables } = outer;
  const place: Place = {
    ...outer,
    readLine: (line, isOwn) => readLine(line, isOwn, place, isOwn ? null : functions, depth + 1),
    run: (words) => runProgram(words, place),
  };
  const parts = createParts(place, aside);
  const { look, readRedirect, readRedirects, inputOf } = parts;
  /** Everything that is gone through now is certain to run, here and once. */
  let isSure = before === null;
  const here = (): State => ({ folders: place.folders, held: variables.held });
  /** What may run at any time from where it is given, and at the end. */
  const traps: string[] = [];
  /** How it may be when they run. */
  const ends: State[] = [];
  /** How it was where the loop or function was left before its end. */
  let left: State[] = [];
  let inside = 0;
  /** How many functions are gone through now, one within the other. */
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
  function aside(node: SyntaxNode): State {
    const before = here();
    const end = within(false, () => anyway(run(node)));
    startFrom(before);
    return end;
  }

  /** In a shell of its own or in this one: shells differ in that. */
  const asideOrHere = (node: SyntaxNode): After => after(both(here(), aside(node)));

  function startFrom({ folders, held }: State): void {
    // Where nothing can follow it is read all the same.
    if (folders.length === 0) return;
    if (folders.length > MAX_FOLDERS) throw new TooMuch();
    place.folders = folders;
    variables.held = held;
  }

  /** A loop or a function, which may be left at any command. */
  function through(body: () => State): State {
    const outer = left;
    left = [];
    inside += 1;
    const end = both(body(), ...left);
    inside -= 1;
    left = [...outer, ...left];
    return end;
  }

  function inTurn(nodes: readonly SyntaxNode[]): After {
    let last = after(here());
    for (const node of nodes) {
      startFrom(anyway(last));
      last = run(node);
    }
    return last;
  }

  /** Whatever a part of the line does comes around until nothing is new. */
  function repeat(round: () => After): After {
    return within(false, () => {
      let seen = here();
      for (let at = 0; at < MAX_ROUNDS; at += 1) {
        const now = both(
          seen,
          through(() => anyway(round())),
        );
        if (isSame(seen, now)) return after(now);
        seen = now;
        startFrom(now);
      }
      spoil(place);
      return after(seen);
    });
  }

  function run(node: SyntaxNode): After {
    place.step();
    switch (node.type) {
      case "Script":
        if ("errors" in node && node.errors?.length) spoil(place);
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
        return after(here());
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
        const start = here();
        for (const word of node.wordlist ?? []) look(word);
        const words = node.wordlist?.flatMap(parts.wordsFor) ?? [null];
        variables.give(
          node.name.value,
          words.map((text) => text ?? ANY),
        );
        return after(both(start, anyway(repeat(() => run(node.body)))));
      }
      case "While":
        return repeat(() => {
          const test = run(node.clause);
          startFrom(anyway(test));
          return after(both(anyway(test), anyway(run(node.body))));
        });
      case "ArithmeticFor":
        for (const part of [node.initialize, node.test, node.update]) if (part) look(part);
        return repeat(() => run(node.body));
      case "Case":
        return runCase(node);
      case "Function":
        // The text behind it would be another one.
        if (node.name.value === "cat") spoil(place);
        // It may be called later, also by what is read no more.
        calls += 1;
        aside(node.body);
        calls -= 1;
        // One with a "/" in its name is called by nobody.
        functions.set(node.name.value, { body: node.body, isSure: isSure && !node.name.value.includes("/") });
        return after(here());
      case "Command":
        return runCommand(node);
      case "TestCommand":
      case "ArithmeticCommand":
        look(node);
        return after(here());
      default:
        spoil(place);
        forEachChild(node, run);
        return after(here());
    }
  }

  function runAndOr({ commands, operators }: AndOr): After {
    const [first, ...rest] = commands;
    let last = first ? run(first) : after(here());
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
    let last = after(here());
    commands.forEach((command, index) => {
      const input = index > 0 ? { ...NO_INPUT, isGiven: true, listed } : place.input;
      last = withInput(input, () => asideOrHere(command));
      listed = command.type === "Command" ? listedBy(parts.wordsOfCommand(command), listed, place) : null;
    });
    return last;
  }

  function runIf({ clause, then, elif, else: otherwise }: If): After {
    let ends = NEVER;
    let test = run(clause);
    const branch = (start: State, body: CompoundList) => {
      startFrom(start);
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
    const start = here();
    let ends = start;
    for (const { pattern, body } of items) {
      pattern.forEach(look);
      startFrom(start);
      ends = both(ends, anyway(within(false, () => run(body))));
    }
    return after(ends);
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

  function runCommand(command: Command): After {
    const before = variables.held;
    const rows = parts.rowsOf(command);
    const [name] = rows[0] ?? [];
    readRedirects(command, rows);
    const given = command.prefix.filter((part) => part.type === "Assignment");
    for (const part of given) {
      parts.assign(part);
      if (command.name) variables.handOn(part.name);
    }
    // Shells differ about which of them comes first.
    if (given.length > 0) readRedirects(command, rows);
    if (!command.name) return after(here());
    const start = here();
    const changed = hasChanged(place);
    const ways = withInput(inputOf(command.redirects), () =>
      rows.map((row) => {
        startFrom(start);
        runRow(row);
        return here();
      }),
    );
    const { folders, held } = both(...ways);
    // What it was given for itself is mostly gone with it, and outside of functions some shells know no "local".
    const own =
      name === "local" && calls === 0 ? command.args.filter((arg) => arg.type === "Assignment") : [];
    const names = [...given, ...own].map((part) => part.name);
    const end = { folders, held: names.length > 0 ? eitherOf(before, held, names) : held };
    const stayed = { ...end, folders: start.folders };
    startFrom(stayed);
    // It ends the shell here, and what follows runs only where it was not reached.
    const isExit = name === "exit" && command.args.length < 2 && command.redirects.length === 0;
    if (isExit && command.args.every(({ text }) => /^\d+$/.test(text)) && !functions.has(name))
      return after(NEVER);
    const hasGone =
      folders.length !== start.folders.length || folders.some((folder) => !start.folders.includes(folder));
    if (!hasGone) return after(end);
    const isCertain = !changed && command.redirects.every(cannotFail) && folders.every(canEnter);
    return { done: end, failed: isCertain ? NEVER : stayed };
  }

  function runRow(row: Arguments): void {
    place.step();
    const [program = null, ...args] = row;
    const called = program === null ? undefined : functions.get(program);
    if (program === "trap") {
      setTrap(args[0] === "--" ? args.slice(1) : args);
      return;
    }
    if (/^(?:return|break|continue|exit)$/.test(program ?? "")) {
      (program === "exit" ? ends : left).push(here());
      // The line around this one may have the loop.
      if (program !== "exit" && inside === 0 && depth > 0) spoil(place);
    }
    // Their programs run again.
    if (row.includes("unset"))
      for (const [name, { body }] of functions)
        if (row.includes(name) || row.includes(null)) functions.set(name, { body, isSure: false });
    const before = here();
    if (called) {
      if (++calls > MAX_NESTING) spoil(place);
      else {
        const end = within(false, () => through(() => anyway(run(called.body))));
        startFrom({ ...end, held: eitherOf(before.held, end.held, variables.locals) });
      }
      calls -= 1;
      if (called.isSure) return;
    }
    const end = here();
    runProgram(row, place);
    if (called) startFrom(both(before, end, here()));
  }

  function setTrap([text = "", ...signals]: Arguments): void {
    if (text === null || !isKnown(text)) spoil(place);
    else if (!/^-[lp]?$|^$/.test(text)) {
      traps.push(text);
      ends.push(here());
      // Between any two commands it may change what the second is about.
      if (!signals.every((signal) => AT_THE_END.test(signal ?? ""))) spoil(place);
    }
  }

  return {
    run(script: ParsedScript | Script): State {
      startFrom(anyway(run(script)));
      const end = here();
      for (const text of traps) {
        startFrom(
          both({ folders: place.left, held: end.held }, { ...end, held: variables.ever }, end, ...ends),
        );
        readLine(text, true, place, functions, depth + 1);
      }
      startFrom(end);
      return end;
    },
  };
}
