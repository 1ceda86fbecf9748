import { isCredentialName } from "../redaction/credential-names";
import { isFlaggedSecret } from "../redaction/credential-policy";
import type { ConnectorTransport } from "./store";

type Command = Extract<ConnectorTransport, { readonly type: "stdio" }>;

/** One word of a command line, the quoted stretches in it included. */
const WORD = /(?:[^\s"'|&;<>]|"[^"\r\n]*"|'[^'\r\n]*')+/y;
const GAP = /\s+|$/y;
/** A variable that is set for the program, as in `docker run -e API_KEY=…`. */
const VARIABLE = /^([a-z_]\w*)=(.*)$/is;

/**
 * The program, its arguments and the variables before it of a typed line, or null where a shell would do more than start a program. There are
 * no escapes: a backslash belongs to a Windows path.
 */
export function splitCommandLine(text: string): Command | null {
  const line = text.trim();
  const words: string[] = [];
  for (let at = 0; at < line.length; at = GAP.lastIndex) {
    WORD.lastIndex = at;
    const [word] = WORD.exec(line) ?? [];
    if (word === undefined) return null;
    words.push(
      word.replace(/"([^"]*)"|'([^']*)'/g, (_, double?: string, single?: string) => double ?? single ?? ""),
    );
    GAP.lastIndex = WORD.lastIndex;
    if (!GAP.test(line)) return null;
  }
  const start = words.findIndex((word) => !VARIABLE.test(word));
  const [command = "", ...args] = start < 0 ? [] : words.slice(start);
  if (command === "") return null;
  const env = Object.fromEntries(words.slice(0, start).map((word) => VARIABLE.exec(word)?.slice(1) ?? []));
  return { type: "stdio", command, ...(args.length > 0 && { args }), ...(start > 0 && { env }) };
}

const OPTION = /^(?:--[a-z][a-z0-9-]*(?:=.*)?|-[a-z])$/is;

/** The secret that an option or variable hands over: its name, and how many arguments it takes up. */
export function credentialOption(
  args: readonly string[],
  index: number,
): { readonly name: string; readonly length: 1 | 2 } | null {
  const [, variable, given = ""] = VARIABLE.exec(args[index] ?? "") ?? [];
  // What refers to another variable is no secret.
  if (variable !== undefined && given !== "" && !given.startsWith("$"))
    return isCredentialName(variable, "named") ? { name: variable, length: 1 } : null;
  const [, flag, name = "", value] =
    /^((?:--|-(?=[a-z]$))([^\s=]+))(?:=(.*))?$/is.exec(args[index] ?? "") ?? [];
  const next = args[index + 1];
  const length = value === undefined ? 2 : 1;
  if (flag === undefined || (length === 2 && (next === undefined || OPTION.test(next)))) return null;
  return isCredentialName(name, "named") || isFlaggedSecret(flag, value ?? next ?? "")
    ? { name, length }
    : null;
}

/** Whether a secret stands in a command, which every program on the computer can read. */
export function hasNamedArgValue({ command, args = [], env = {} }: Command): boolean {
  const words = [...Object.entries(env).map((variable) => variable.join("=")), command, ...args];
  return words.some((_, index) => credentialOption(words, index) !== null);
}
