import {
  type Command,
  forEachChild,
  type ParsedScript,
  parse,
  type Redirection,
  type SyntaxNode,
} from "unbash";
import { type Effects, hostOf, noEffects } from "./effects";
import { readPowerShellLine } from "./powershell-line";
import { runProgram } from "./program-effects";
import { STEERING_VARIABLES } from "./programs";
import { type Arguments, type Place, touch } from "./shell-place";
import { createWords, type Words } from "./shell-words";

const MAX_NESTING = 6;

/** Reads a line of bash or its kin, and tells what it does without running it. */
export function readShellLine(
  line: string,
  start: readonly string[],
  environment: Place["environment"],
): Effects {
  const effects = noEffects();
  const folders = [...start];
  readLine(line, 0, { environment, folders, effects, readLine: () => {} });
  return { ...effects, folders };
}

/** The same for the plain lines of PowerShell. */
export function readPowerShell(
  line: string,
  start: readonly string[],
  environment: Place["environment"],
): Effects {
  const effects = noEffects();
  const folders = [...start];
  readPowerShellLine(line, {
    environment,
    folders,
    effects,
    readLine: (inner) => readLine(inner, 1, { environment, folders, effects, readLine: () => {} }),
  });
  return { ...effects, folders };
}

function readLine(line: string, depth: number, outer: Place): void {
  const place: Place = { ...outer, readLine: (inner) => readLine(inner, depth + 1, outer) };
  const { effects, folders } = place;
  const script = parse(line);
  if (depth > MAX_NESTING) {
    effects.isOpaque = true;
    return;
  }
  const words = createWords(script, place.environment);
  const functions = functionsIn(script);
  let repeats = false;
  const read = (node: SyntaxNode): void => {
    if ("errors" in node && node.errors?.length) effects.isOpaque = true;
    if (node.type === "Command") readCommand(node, words, functions, place);
    if (node.type === "Redirected")
      for (const redirect of node.redirects) readRedirect(redirect, words, place);
    const given = node.type === "Assignment" ? node.name : node.type === "For" ? node.name.value : "";
    if (STEERING_VARIABLES.test(given)) effects.isOpaque = true;
    repeats ||= /^(?:For|ArithmeticFor|Select|While|Function)$/.test(node.type);
    forEachChild(node, read);
  };
  const known = folders.length;
  read(script);
  // What comes first in a loop also runs in the folders that the loop changes into later.
  if (repeats && folders.length > known) read(script);
}

function functionsIn(script: ParsedScript): ReadonlySet<string> {
  const names = new Set<string>();
  const visit = (node: SyntaxNode): void => {
    if (node.type === "Function") names.add(node.name.value);
    forEachChild(node, visit);
  };
  visit(script);
  return names;
}

function readRedirect(redirect: Redirection, words: Words, place: Place): void {
  // The text for a program is no file.
  if (redirect.type !== "Redirect" || !redirect.target) return;
  const { operator, target } = redirect;
  if (/&$/.test(operator) && /^(?:\d+|-)-?$/.test(target.value)) return;
  for (const path of words.expand(target, place.folders) ?? [null]) {
    const [, host] = /^\/dev\/(?:tcp|udp)\/([^/]+)/.exec(path ?? "") ?? [];
    if (host !== undefined) place.effects.hosts.push(hostOf(host));
    else if (!/^\/dev\/(?:null|std\w+|tty|fd\/\d+)$/.test(path ?? "")) {
      if (operator.includes("<")) touch(place, "read", path);
      if (operator !== "<") touch(place, "edit", path);
    }
  }
}

function readCommand(command: Command, words: Words, functions: ReadonlySet<string>, place: Place): void {
  for (const redirect of command.redirects) readRedirect(redirect, words, place);
  if (!command.name) return;
  const args = command.args.flatMap((word): Arguments => {
    if (word.type === "Assignment") return [word.text];
    return words.expand(word, place.folders) ?? [null];
  });
  const programs = words.expand(command.name, place.folders) ?? [null];
  // Such as "read PATH".
  if (args.some((arg) => STEERING_VARIABLES.test(arg ?? ""))) place.effects.isOpaque = true;
  for (const program of programs)
    if (program === null || !functions.has(program)) runProgram([program, ...args], place);
}
