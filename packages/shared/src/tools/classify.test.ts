/*
 * Checks how tool names from different AI apps are turned into a permission kind and an activity.
 * Each row of the table is run through the classifier three times: for the plain kind, for the
 * kind under an "execute" request, and for the activity. Many rows are near misses, where one
 * separator or a different app changes the result. A second table covers the splitting of MCP
 * names on its own.
 */
import { expect, it } from "vitest";
import { parseMcpToolName, type ToolActivity, toolActivity, toolKind } from "./classify";
import type { ToolKind } from "./tables";

const computer = (action: "look" | "click" | "type" | "other"): ToolActivity => ({
  type: "computer",
  action,
});

/** Calls as the AI apps report them: the kind they need, also when the Runtime asks for "execute". */
const calls: readonly [
  engine: string,
  tool: string,
  kind: ToolKind,
  executeKind: ToolKind,
  activity: ToolActivity | null,
  input?: string,
][] = [
  ["claude", "Read", "readFiles", "readFiles", null, '{"file_path":"/data/a.md"}'],
  ["claude", "NotebookEdit", "editFiles", "editFiles", null],
  ["claude", "constructor", "useTool", "runCommand", null],
  [
    "claude",
    "Agent",
    "useTool",
    "runCommand",
    { type: "helper", task: "Check dates" },
    '{"description":" Check dates ","prompt":"…',
  ],
  ["claude", "Task", "useTool", "runCommand", { type: "helper", task: null }, '{"description":" "}'],
  ["claude", "cua-driver_get_window_state", "useTool", "useTool", computer("look")],
  ["claude", "mcp__cua-driver__take_screenshot", "useTool", "useTool", computer("look")],
  ["claude", "mcp__cua-driver__launch_app", "useTool", "useTool", computer("other")],
  ["claude", "cua-driver_launch_app", "useTool", "runCommand", null],
  ["claude", "mcp__mivo_runtime__inbox", "useTool", "useTool", { type: "runtime", action: "readUpdate" }],
  ["claude", "mcp__mivo_runtime__state_set", "useTool", "useTool", { type: "runtime", action: "askedMivo" }],
  ["claude", "mcp__mivo_runtime__run_outside", "runCommand", "runCommand", null, '{"command":"ls"}'],
  ["claude", "mcp__mivo_runtime__sync", "useTool", "useTool", { type: "runtime", action: "other" }],
  [
    "claude",
    "mcp__mivo_runtime__propose_task",
    "useTool",
    "useTool",
    { type: "runtime", action: "proposed" },
  ],
  [
    "claude",
    "mcp__claude_ai_Google_Calendar__listEvents",
    "useTool",
    "useTool",
    { type: "mcp", action: "search", service: "Google Calendar", item: "event" },
  ],
  [
    "codex",
    "mcp__claude_ai___do-it",
    "useTool",
    "useTool",
    { type: "mcp", action: "use", service: "claude ai", item: "other" },
  ],
  [
    "codex",
    "mcp__github__constructor",
    "useTool",
    "useTool",
    { type: "mcp", action: "use", service: "github", item: "other" },
  ],
  ["codex", "apply_patch", "editFiles", "editFiles", null, "a.txt, b/c.txt"],
  ["codex", "Agent", "useTool", "runCommand", null],
  ["codex", "cua-driver_hotkey", "useTool", "useTool", computer("type")],
  ["codex", "cua-driver-hotkey", "useTool", "runCommand", null],
  ["copilot", "cua-driver-get_window_state", "useTool", "useTool", computer("look")],
  ["copilot", "Create file", "editFiles", "editFiles", null],
  ["cursor", "Find `**/*codeword*`", "readFiles", "readFiles", null],
  ["cursor", "`git status`", "useTool", "runCommand", null],
  ["cursor", "cua-driver-click: click", "useTool", "useTool", computer("click")],
  ["cursor", "cua-driver: click", "useTool", "useTool", computer("click")],
  ["cursor", "cua-driver_drag", "useTool", "useTool", computer("other")],
  ["cursor", "cua-driver-click: zoom", "useTool", "runCommand", null],
  ["opencode", "bash", "runCommand", "runCommand", null],
  ["vibe", "Delete", "deleteFiles", "deleteFiles", null],
  ["vibe", "bash", "useTool", "runCommand", null],
];

// The first three columns fill the test's title. Rows without an input are run with an empty one.
it.each(calls)(
  "classifies a call of %s to %s as %s",
  (engine, tool, kind, executeKind, activity, input = "") => {
    expect(toolKind(engine, tool)).toBe(kind);
    // "execute" turns only "useTool" into "runCommand", and only if the name is not recognised as
    // an MCP or driver tool. So "mcp__cua-driver__launch_app" stays "useTool", while
    // "cua-driver_launch_app" becomes "runCommand".
    expect(toolKind(engine, tool, "execute")).toBe(executeKind);
    // For "listEvents" the words are "list" and "events": the verb gives "search", and the
    // singular of the second gives "event". A helper's task is trimmed and is found even when the
    // input JSON is cut off; a blank one gives null.
    expect(toolActivity(engine, tool, input)).toEqual(activity);
  },
);

// The server part is as short as possible but has at least one character. In "mcp___x__y__z" it is
// therefore "_x", and the tool keeps the later separator as "y__z". An empty server or tool gives
// null.
it.each([
  ["mcp___x__y__z", { server: "_x", name: "y__z" }],
  ["mcp__server__", null],
  ["mcp____tool", null],
  ["mcp__tool", null],
  ["Read", null],
])("reads the MCP tool name %s", (name, tool) => {
  expect(parseMcpToolName(name)).toEqual(tool);
});
