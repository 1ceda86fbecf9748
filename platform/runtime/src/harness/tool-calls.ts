import type { ToolCall, ToolCallContent, ToolCallUpdate, ToolKind } from "@agentclientprotocol/sdk";
import type { AgentEvent, PermissionQuestion } from "./agent";

/** How much of an input a chat shows, keeps in whole, and how much of a result it keeps; in UTF-16 code units. */
const SHOWN_INPUT = 2000;
const KEPT_INPUT = 200_000;
const KEPT_OUTPUT = 200_000;

interface KnownCall {
  readonly id: string;
  /** The tool's name; for apps without names the first title, later ones describe what it did. */
  tool: string;
  title: string;
  kind: ToolKind | null;
  input: unknown;
  content: readonly ToolCallContent[];
  paths: readonly string[];
  output: unknown;
  announced: boolean;
}

type Report = ToolCall | ToolCallUpdate;

/** Follows the tool calls of a turn, which apps report piece by piece, and tells each one once it is known. */
export function createToolCalls(
  names: Readonly<Partial<Record<ToolKind, string>>>,
  emit: (event: AgentEvent) => void,
) {
  const calls = new Map<string, KnownCall>();

  const nameOf = (report: Report) =>
    report.name ?? nameInMeta(report._meta) ?? (report.kind ? names[report.kind] : undefined);

  function merge(report: Report): KnownCall {
    let call = calls.get(report.toolCallId);
    if (!call) {
      const title = report.title ?? "tool";
      call = {
        ...{ id: report.toolCallId, tool: nameOf(report) ?? title, title, kind: null, input: undefined },
        ...{ content: [], paths: [], output: undefined, announced: false },
      };
      calls.set(report.toolCallId, call);
    }
    if (!call.announced) call.tool = nameOf(report) ?? call.tool;
    if (report.title) call.title = report.title;
    if (report.kind) call.kind = report.kind;
    if (isGiven(report.rawInput)) call.input = report.rawInput;
    if (report.content) call.content = report.content;
    if (report.locations?.length) call.paths = report.locations.map(({ path }) => path);
    if (report.rawOutput !== undefined) call.output = report.rawOutput;
    return call;
  }

  function announce(call: KnownCall): void {
    if (call.announced) return;
    call.announced = true;
    const payload = { call_id: call.id, tool: call.tool, ...describe(call) };
    emit({ type: "tool_call", payload });
  }

  function finish(call: KnownCall, is_error: boolean): void {
    calls.delete(call.id);
    if (!is_error) for (const event of fileChanges(call)) emit(event);
    const output = clip(outputText(call) || (is_error ? "" : differences(call)), KEPT_OUTPUT);
    emit({ type: "tool_result", payload: { call_id: call.id, is_error, output } });
  }

  return {
    report(report: Report): void {
      const call = merge(report);
      const begun =
        report.status === "in_progress" || report.status === "completed" || report.status === "failed";
      if (begun || call.input !== undefined) announce(call);
      if (report.status === "completed" || report.status === "failed")
        finish(call, report.status === "failed");
    },
    /** A call that needs the person's yes. */
    question(report: ToolCallUpdate): PermissionQuestion {
      const call = merge(report);
      announce(call);
      return { tool: call.tool, kind: call.kind, ...describe(call) };
    },
    /** Ends the calls that the app left open when its turn ended. */
    endAll(): void {
      for (const call of [...calls.values()]) {
        if (call.announced) finish(call, true);
        else calls.delete(call.id);
      }
    },
  };
}

/** Apps report an input that they are still writing as an empty object. */
function isGiven(input: unknown): boolean {
  if (input === undefined || input === null) return false;
  return typeof input !== "object" || Object.keys(input).length > 0;
}

/** Adapters of apps that have names for their tools, but not in the protocol's field, put them here. */
function nameInMeta(meta: Report["_meta"]): string | undefined {
  for (const entry of Object.values(meta ?? {})) {
    const name = (entry as { toolName?: unknown } | null)?.toolName;
    if (typeof name === "string") return name;
  }
  return undefined;
}

const clip = (text: string, length: number) => (text.length > length ? `${text.slice(0, length)}…` : text);

function describe({ input, title, tool }: KnownCall) {
  const text = typeof input === "string" ? input : input === undefined ? "" : JSON.stringify(input);
  const description = title === tool || repeats(title, input) ? null : title;
  if (text.length <= SHOWN_INPUT) return { input: text, description };
  const input_full = text.slice(0, KEPT_INPUT);
  const truncated = text.length > KEPT_INPUT ? { truncated: true as const } : {};
  return { input: clip(text, SHOWN_INPUT), input_full, ...truncated, description };
}

/** Some apps call a command by its own words, in the marks of code. */
function repeats(title: string, input: unknown): boolean {
  const given = typeof input === "string" ? [input] : Object.values(input ?? {});
  return given.includes(title.replace(/^(`+)([\s\S]*)\1$/, "$2"));
}

function outputText({ content, output }: KnownCall): string {
  const texts = content.flatMap((part) =>
    part.type === "content" && part.content.type === "text" ? part.content.text : [],
  );
  if (texts.length > 0) return texts.join("\n");
  if (output === undefined || output === null) return "";
  return typeof output === "string" ? output : JSON.stringify(output);
}

const differences = ({ content }: KnownCall): string =>
  content
    .flatMap((part) => (part.type === "diff" ? changedLines(part.oldText ?? "", part.newText) : []))
    .join("\n");

const linesOf = (text: string) => (text === "" ? [] : text.replace(/\n$/, "").split("\n"));

/** What a change took out and put in, without the lines before and after it. */
function changedLines(before: string, after: string): readonly string[] {
  const old = linesOf(before);
  const now = linesOf(after);
  const shorter = Math.min(old.length, now.length);
  let start = 0;
  while (start < shorter && old[start] === now[start]) start += 1;
  let end = 0;
  while (end < shorter - start && old.at(-1 - end) === now.at(-1 - end)) end += 1;
  const signed = (sign: string, lines: string[]) =>
    lines.slice(start, lines.length - end).map((line) => `${sign} ${line}`);
  return [...signed("-", old), ...signed("+", now)];
}

/** Where an app shows no difference, the places that it names tell what it changed. */
function fileChanges({ content, kind, paths, output }: KnownCall): AgentEvent[] {
  const changed = (path: string, change: "added" | "modified" | "deleted"): AgentEvent => ({
    type: "file_change",
    payload: { path, change },
  });
  const diffs = content.filter((part) => part.type === "diff");
  if (diffs.length > 0) {
    return diffs.map(({ path, oldText }) =>
      changed(path, typeof oldText === "string" ? "modified" : "added"),
    );
  }
  if (kind === "delete") return paths.map((path) => changed(path, "deleted"));
  if (kind !== "edit") return [];
  return paths.map((path) => changed(path, saysNewFile(output) ? "added" : "modified"));
}

/** OpenCode's way of saying that there was no such file before. */
function saysNewFile(output: unknown): boolean {
  const { metadata } = (output ?? {}) as { metadata?: { exists?: unknown } };
  return metadata?.exists === false;
}
