import { readToolInputFields } from "./input";
import { RUNTIME_TOOL_STEPS } from "./runtime-steps";
import {
  CLAUDE_AI_PREFIX,
  COMPUTER_ACTIONS,
  COMPUTER_SERVER,
  type ComputerAction,
  HELPER_TOOLS,
  MCP_ACTION_VERBS,
  MCP_ITEM_KINDS,
  type McpAction,
  type McpItem,
  OUTSIDE_COMMANDS,
  QUIET_TOOLS,
  RUNTIME_SERVER,
  type RuntimeToolStep,
  TOOL_KINDS_BY_ENGINE,
  type ToolKind,
} from "./tables";

/** What a tool call does, where its name says more than a kind. */
export type ToolActivity =
  /** A helper coworker was started. */
  | { readonly type: "helper"; readonly task: string | null }
  | { readonly type: "computer"; readonly action: ComputerAction }
  | { readonly type: "runtime"; readonly action: RuntimeToolStep }
  | { readonly type: "mcp"; readonly action: McpAction; readonly service: string; readonly item: McpItem };

type ActivityOf<T extends ToolActivity["type"]> = Extract<ToolActivity, { type: T }>;

/** A tool of an MCP server. */
interface ServerTool {
  readonly server: string;
  readonly name: string;
}

/**
 * The kind of permission that a tool call needs. `permissionKind` is the kind that the Runtime gave a
 * permission request.
 */
export function toolKind(engine: string, tool: string, permissionKind?: string | null): ToolKind {
  if (OUTSIDE_COMMANDS.has(tool)) return "runCommand";
  const kind = TOOL_KINDS_BY_ENGINE.get(engine)?.get(tool) ?? "useTool";
  const runsCommand =
    kind === "useTool" && permissionKind === "execute" && builtInToolName(tool, engine) === null;
  return runsCommand ? "runCommand" : kind;
}

/** The kind by which hard limits know a call: they tell no messages and installations from other tools. */
export function limitToolKind(engine: string, tool: string): ToolKind {
  const kind = toolKind(engine, tool);
  return kind === "sendMessage" || kind === "installSoftware" ? "useTool" : kind;
}

export function toolActivity(engine: string, tool: string, input: string): ToolActivity | null {
  if (OUTSIDE_COMMANDS.has(tool)) return null;
  if (isHelperTool(engine, tool)) return { type: "helper", task: toolDescription(input) };
  return computerActivity(tool, engine) ?? runtimeToolActivity(tool) ?? mcpActivity(tool);
}

export function isHelperTool(engine: string, tool: string): boolean {
  return HELPER_TOOLS.get(engine)?.has(tool) ?? false;
}

const TOOL_NAMES: ReadonlySet<string> = new Set(
  [TOOL_KINDS_BY_ENGINE, HELPER_TOOLS, QUIET_TOOLS].flatMap((table) =>
    [...table.values()].flatMap((tools) => [...tools.keys()]),
  ),
);

/** Whether this names a tool of any AI app. What only stands in its place may be words of the call itself. */
export const isKnownTool = (tool: string): boolean => TOOL_NAMES.has(tool) || parseMcpToolName(tool) !== null;

/** Whether a call says nothing to a person, unless it needed a permission or was stopped. */
export function isQuietTool(engine: string, tool: string): boolean {
  return QUIET_TOOLS.get(engine)?.has(tool) ?? false;
}

/** The description that an AI app gave with the input of a call. */
export function toolDescription(input: string): string | null {
  for (const [name, value] of readToolInputFields(input).fields) {
    if (name !== "description" || value.kind !== "text") continue;
    const description = value.text.trim();
    if (description !== "") return description;
  }
  return null;
}

/** Reads "mcp__<server>__<tool>"; the tool may hold "__" itself. */
export function parseMcpToolName(tool: string): ServerTool | null {
  const [, server, name] = /^mcp__(.+?)__(.+)$/s.exec(tool) ?? [];
  return server === undefined || name === undefined ? null : { server, name };
}

/** The MCP tool behind a name, also behind the spellings that AI apps have for the computer-use driver. */
export function builtInToolName(tool: string, engine: string): ServerTool | null {
  const mcpTool = parseMcpToolName(tool);
  if (mcpTool !== null) return mcpTool;
  const name =
    (engine === "cursor" ? cursorComputerTool(tool) : null) ??
    textAfter(tool, `${COMPUTER_SERVER}${engine === "copilot" ? "-" : "_"}`);
  return name !== null && COMPUTER_ACTIONS.has(name) ? { server: COMPUTER_SERVER, name } : null;
}

/** Cursor titles a driver call "cua-driver-click: click" or "cua-driver: click". */
function cursorComputerTool(title: string): string | null {
  const colon = title.indexOf(": ");
  if (colon === -1) return null;
  const name = title.slice(colon + 2);
  const caller = title.slice(0, colon);
  return caller === COMPUTER_SERVER || caller === `${COMPUTER_SERVER}-${name}` ? name : null;
}

function textAfter(text: string, start: string): string | null {
  return text.startsWith(start) ? text.slice(start.length) : null;
}

export function computerActivity(tool: string, engine = ""): ActivityOf<"computer"> | null {
  const driverTool = builtInToolName(tool, engine);
  if (driverTool?.server !== COMPUTER_SERVER) return null;
  return { type: "computer", action: computerToolAction(driverTool.name) };
}

function computerToolAction(name: string): ComputerAction {
  if (name.startsWith("get_") && name.endsWith("_state")) return "look";
  if (name === "zoom" || name.includes("screenshot")) return "look";
  if (["click", "double_click", "right_click"].includes(name)) return "click";
  if (["type_text", "press_key", "hotkey"].includes(name)) return "type";
  return "other";
}

export function runtimeToolActivity(tool: string): ActivityOf<"runtime"> | null {
  const runtimeTool = parseMcpToolName(tool);
  if (runtimeTool?.server !== RUNTIME_SERVER) return null;
  return { type: "runtime", action: RUNTIME_TOOL_STEPS.get(runtimeTool.name) ?? "other" };
}

export function mcpActivity(tool: string): ActivityOf<"mcp"> | null {
  const mcpTool = parseMcpToolName(tool);
  if (mcpTool === null) return null;
  const [verb = "", ...others] = toolNameWords(mcpTool.name);
  return {
    type: "mcp",
    action: MCP_ACTION_VERBS.get(verb) ?? "use",
    service: serviceName(mcpTool.server),
    item: others.map(itemKind).find((item) => item !== undefined) ?? "other",
  };
}

/** "listCalendar_events" has the words list, calendar and events. */
function toolNameWords(name: string): readonly string[] {
  return name
    .replace(/([a-z0-9])([A-Z])/g, "$1 $2")
    .split(/[\s_-]+/)
    .filter((word) => word !== "")
    .map((word) => word.toLowerCase());
}

function itemKind(word: string): McpItem | undefined {
  const singular = word.replace(/s$/, "");
  return MCP_ITEM_KINDS.find((item) => item === singular);
}

/** The name of an MCP server as a person reads it. */
function serviceName(server: string): string {
  return humanizeToolName(textAfter(server, CLAUDE_AI_PREFIX) || server);
}

export function humanizeToolName(name: string): string {
  return name.replace(/[_-]+/g, " ").trim();
}
