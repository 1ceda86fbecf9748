import type { PermissionKind } from "../records/hard-limit";
import type { EngineId } from "../records/product-fields";

// What the AI apps, the computer-use driver and the Runtime call their tools. Maps and sets, not plain
// records: they are asked with names that come from outside, and "constructor" is a name too.

/** The person's word for the kind of act, which hard limits use as well. */
export type ToolKind = PermissionKind;

export type ComputerAction = "look" | "click" | "type" | "other";

export type RuntimeToolStep =
  | "started"
  | "messaged"
  | "checkedApps"
  | "readUpdate"
  | "checked"
  | "stopped"
  | "proposed"
  | "askedMivo"
  | "other";

export type McpAction = "search" | "read" | "create" | "change" | "delete" | "send" | "use";

export type McpItem = (typeof MCP_ITEM_KINDS)[number] | "other";

/** Each name with the value that it shares with the others. */
function each<T extends string>(value: T, names: readonly string[]): readonly (readonly [string, T])[] {
  return names.map((name) => [name, value]);
}

/** Claude's names, which the Runtime also gives to the tools of apps that only tell what kind a call is of. */
const COMMON_KINDS: readonly (readonly [string, ToolKind])[] = [
  ...each("readFiles", ["Read", "Glob", "Grep"]),
  ...each("editFiles", ["Edit", "Write", "NotebookEdit"]),
  ["Delete", "deleteFiles"],
  ["Move", "moveFiles"],
  ...each("runCommand", ["Bash", "PowerShell"]),
  ...each("openWebsite", ["WebFetch", "WebSearch"]),
];

const KINDS: Readonly<Record<EngineId, readonly (readonly [string, ToolKind])[]>> = {
  claude: [...COMMON_KINDS, ["Monitor", "runCommand"], ["SendMessage", "sendMessage"]],
  codex: [
    ...each("runCommand", ["shell", "exec_command"]),
    ["apply_patch", "editFiles"],
    ["view_image", "readFiles"],
    ["web_search", "openWebsite"],
  ],
  cursor: [
    ...COMMON_KINDS,
    // Chats of before have whole titles.
    ...each("readFiles", ["Read notes.txt", "Read File", "Find `**/*codeword*`"]),
    ...each("runCommand", [
      "`git log --oneline -1`",
      "`git branch --show-current`",
      "`ping -n 40 127.0.0.1`",
    ]),
  ],
  copilot: [
    ["view", "readFiles"],
    ...each("editFiles", ["edit", "Create file"]),
    ["delete", "deleteFiles"],
    ["move", "moveFiles"],
    ["web_fetch", "openWebsite"],
    ...each("runCommand", ["bash", "Run echo runtime to print 'runtime'", "Print cancelled to stdout"]),
  ],
  opencode: [
    ...each("readFiles", ["read", "grep", "glob", "list"]),
    ...each("editFiles", ["write", "edit", "apply_patch"]),
    ["bash", "runCommand"],
    ...each("openWebsite", ["webfetch", "websearch"]),
  ],
  antigravity: COMMON_KINDS,
  vibe: COMMON_KINDS,
};

/** By AI app and tool. Other tools are "useTool". */
export const TOOL_KINDS_BY_ENGINE: ReadonlyMap<string, ReadonlyMap<string, ToolKind>> = new Map(
  Object.entries(KINDS).map(([engine, kinds]) => [engine, new Map(kinds)]),
);

/** The tools that start a helper coworker, by AI app. */
export const HELPER_TOOLS: ReadonlyMap<string, ReadonlySet<string>> = new Map([
  ["claude", new Set(["Agent", "Task"])],
  ["copilot", new Set(["task"])],
  ["opencode", new Set(["task"])],
]);

/** The tools with which an AI app only looks after itself. */
export const QUIET_TOOLS: ReadonlyMap<string, ReadonlySet<string>> = new Map([
  ["claude", new Set(["ToolSearch", "TodoWrite", "TaskCreate", "TaskGet", "TaskList", "TaskUpdate"])],
  // It looks whether a command that runs has written more, and after its helpers, whose own steps show.
  ["codex", new Set(["write_stdin", "spawnAgent", "sendInput", "resumeAgent", "wait", "closeAgent"])],
  ["opencode", new Set(["todowrite", "todoread"])],
]);

/** The MCP server of the computer-use driver. */
export const COMPUTER_SERVER = "cua-driver";

/** The tools of that server. */
export const COMPUTER_ACTIONS: ReadonlySet<string> = new Set([
  "click",
  "double_click",
  "right_click",
  "drag",
  "type_text",
  "press_key",
  "hotkey",
  "scroll",
  "zoom",
  "take_screenshot",
  "get_window_state",
  "get_desktop_state",
  "get_browser_state",
  "get_agent_cursor_state",
  "get_cursor_position",
  "get_screen_size",
  "get_session",
  "get_session_state",
  "list_apps",
  "list_windows",
  "list_sessions",
  "clipboard_read",
  "clipboard_write",
  "invoke_menu",
  "move_cursor",
  "parse_visual_regions",
  "set_agent_cursor_enabled",
  "set_agent_cursor_motion",
  "set_agent_cursor_theme",
  "set_window_frame",
  "start_session",
  "end_session",
  "escalate_session",
  "verify_state",
]);

/** Stands for a tool where the person is asked whether an AI app may obey what a folder has for it. */
export const FOLDER_SETTINGS_TOOL = "the settings of this folder";

/** The same where a command is to change what runs later on the person's computer. */
export const OUTSIDE_TOOL = "a command outside the fence";

/** What a coworker hears of a call that would do so by itself. */
export const CLOSED_TO_COWORKERS =
  "Your own tools cannot change this place. Do it with a shell command through the tool run_outside, which asks the user";

/** The Runtime's own MCP server, as the AI apps name it. */
export const RUNTIME_SERVER = "mivo_runtime";

/** The names of what runs a command outside the fence: to the person, a command like any other. */
export const OUTSIDE_COMMANDS: ReadonlySet<string> = new Set([
  OUTSIDE_TOOL,
  `mcp__${RUNTIME_SERVER}__run_outside`,
]);

/** What the first word of an MCP tool's name says; the other words say "use". */
export const MCP_ACTION_VERBS: ReadonlyMap<string, McpAction> = new Map<string, McpAction>([
  ...each("search", ["search", "find", "query", "list", "lookup"]),
  ...each("read", ["get", "read", "fetch", "download", "view", "open"]),
  ...each("create", ["create", "add", "new", "insert"]),
  ...each("change", ["update", "edit", "modify", "set", "move", "rename", "label", "mark", "apply"]),
  ...each("delete", ["delete", "remove", "trash"]),
  ...each("send", ["send", "reply", "forward", "post"]),
]);

export const MCP_ITEM_KINDS = ["thread", "message", "email", "draft", "event", "file", "document"] as const;

/** Claude puts this before the names of its own hosted MCP servers. */
export const CLAUDE_AI_PREFIX = "claude_ai_";

/** The fields of a tool input that hold one path each. */
export const FILE_PATH_KEYS = ["file_path", "path", "filePath", "notebook_path"] as const;

/** All fields of a tool input that name files; two hold lists of paths. */
export const FILE_INPUT_KEYS = [
  ...FILE_PATH_KEYS,
  "files",
  "paths",
  "filepath",
  "absolute_path",
  "dir_path",
  "old_path",
  "new_path",
] as const;

/** The fields of a tool input that may hold the line or the words to run. The first that is there counts. */
export const COMMAND_INPUT_KEYS = ["command", "cmd", "script", "input"] as const;
