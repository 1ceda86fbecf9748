import { z } from "zod";
import { AccountJsonError } from "../account/contract";

// How an error is told in a report: its class, and where in the code it arose. File names lose the folders in
// which the app and the person's files lie.

/** A call on the stack, as the crash-report service takes it. */
export interface StackFrame {
  readonly function?: string;
  readonly filename: string;
  readonly lineno: number;
  readonly colno: number;
}

export const MAX_STACK_FRAMES = 50;
/** The longest stack that a report may carry. */
const STACK_LIMIT = 20_000;

/** The innermost calls of a stack text, from the outermost to the innermost. `root` is the person's home. */
export function parseStackFrames(stack: string, root: string): readonly StackFrame[] {
  const frames: StackFrame[] = [];
  for (const line of stack.split("\n")) {
    if (frames.length === MAX_STACK_FRAMES) break;
    const frame = parseStackLine(line, root);
    if (frame !== undefined) frames.push(frame);
  }
  return frames.reverse();
}

function parseStackLine(line: string, root: string): StackFrame | undefined {
  const call = /^at (.*)$/.exec(line.trim())?.[1];
  if (call === undefined) return undefined;
  const nameEnd = call.indexOf(" (");
  const name = nameEnd < 0 ? "" : call.slice(0, nameEnd);
  const place = nameEnd < 0 ? call : call.slice(nameEnd + 2);
  const [, file, lineno, colno] = /^(.+):(\d+):(\d+)\)?$/.exec(place) ?? [];
  // Code that eval made names its origin in brackets, not a file.
  if (file === undefined || file.includes("(")) return undefined;
  return {
    ...(name !== "" && { function: name }),
    filename: normalizeFrameFile(file.replace(/^async /, ""), root),
    lineno: Number(lineno),
    colno: Number(colno),
  };
}

/** A file name without the folder that the app or the person's files lie in. */
export function normalizeFrameFile(file: string, root: string): string {
  const [name = ""] = file.replaceAll("\\", "/").split("?", 1);
  if (name.startsWith("node:")) return name;
  const inApp = /^(?:mivo:\/\/app|app:\/\/)\/+(.*)$/s.exec(name)?.[1];
  if (inApp !== undefined) return `app:///${inApp}`;
  const path = name.replace(/^file:\/{2,3}(?=[a-z]:)|^file:\/\//i, "");
  const folder = root.replaceAll("\\", "/").replace(/\/+$/, "");
  const isInRoot = folder !== "" && path.startsWith(`${folder}/`);
  const shown = isInRoot
    ? path.slice(folder.length).replace(/^\/+/, "")
    : path.slice(path.lastIndexOf("/") + 1);
  return `app:///${shown}`;
}

/** The stack of an error as text without its message, the innermost call first. */
export function stackText(error: unknown, root = ""): string | undefined {
  if (!(error instanceof Error) || typeof error.stack !== "string") return undefined;
  return withoutMessage(error.stack, root) || undefined;
}

/** The calls of a written stack, the innermost first; empty where there are none. */
export const withoutMessage = (stack: string, root: string): string =>
  parseStackFrames(stack, root).toReversed().map(stackLine).join("\n").slice(0, STACK_LIMIT);

function stackLine({ function: name, filename, lineno, colno }: StackFrame): string {
  const place = `${filename}:${lineno}:${colno}`;
  return name === undefined ? `    at ${place}` : `    at ${name} (${place})`;
}

export function errorClassName(error: unknown): string {
  if (!(error instanceof Error)) return "unknown";
  const name = /^[A-Za-z][A-Za-z0-9_]{0,39}$/.test(error.name) ? error.name : "Error";
  const isDomException = Object.prototype.toString.call(error) === "[object DOMException]";
  return isDomException ? `DOMException:${name}` : name;
}

/** Where a value that does not fit its declared shape came from the account service. */
const ACCOUNT_SCHEMA_SITES: ReadonlySet<string> = new Set([
  "main.account.request",
  "main.account.restore",
  "main.account.late-refresh",
  "browser.account",
  "browser.account-callback",
]);

interface ErrorReportFields {
  readonly kind?: "schema" | "protocol";
  readonly http_status?: number;
  readonly error_class?: string;
  readonly stack?: string;
}

/** What a handled report says of the error itself. */
export function errorReportFields(error: unknown, root = "", site = ""): ErrorReportFields {
  const stack = stackText(error, root);
  return {
    ...(ACCOUNT_SCHEMA_SITES.has(site) && error instanceof z.core.$ZodError && { kind: "schema" }),
    ...(error instanceof AccountJsonError && { kind: "protocol", http_status: error.status }),
    ...(error instanceof Error && { error_class: errorClassName(error) }),
    ...(stack !== undefined && { stack }),
  };
}
