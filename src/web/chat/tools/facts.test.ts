import type { ToolKind } from "@mivo/shared/tools/tables";
import { expect, it } from "vitest";
import { describeToolFacts, lowerFirst, pathFieldCut, type ToolFacts, toolInputPaths } from "./facts";

it.each<[ToolKind, tool: string, input: string, Partial<ToolFacts>]>([
  ["editFiles", "apply_patch", "a.txt, b/c.txt", { count: 2, items: ["a.txt", "c.txt"] }],
  ["editFiles", "apply_patch", "a.txt, b/c…", { count: 1, items: ["a.txt, b/c…"] }],
  ["readFiles", "Read", '{"paths":["C:\\\\a\\\\b.txt","/d/"]}', { count: 2, items: ["b.txt", "/d/"] }],
  ["readFiles", "Grep", '{"pattern":"total","path":"/d"}', { search: "total", file: null }],
  ["readFiles", "Glob", "{}", { count: 1, items: ["Glob"] }],
  ["runCommand", "Bash", '{"command":"ls"}', { items: ["ls"] }],
  ["openWebsite", "WebFetch", '{"url":"https://a.test/x"}', { site: "a.test" }],
  ["openWebsite", "WebFetch", '{"url":"not an address"}', { site: "not an address" }],
  ["openWebsite", "WebFetch", "{}", { site: "site" }],
  ["sendMessage", "SendMessage", '{"type":"email","to":"Ana"}', { messageKind: "email", recipient: "Ana" }],
  ["sendMessage", "SendMessage", "", { messageKind: "message", recipient: "recipient" }],
  ["installSoftware", "", '{"package":"zod"}', { software: "zod" }],
  ["useTool", "mcp__claude_ai_Google_Drive__x", "{}", { tool: "Google Drive" }],
  ["useTool", "", "do it", { tool: "do it", items: ["do it"] }],
])("names what a call to %s %s with %s concerns", (kind, tool, input, facts) => {
  expect(describeToolFacts(kind, tool, input, "Project")).toMatchObject({ project: "Project", ...facts });
});

it("knows when a path may be only a beginning", () => {
  const input = '{"file_path":"/data/re…';
  expect(toolInputPaths("Read", input)).toEqual(["/data/re"]);
  expect(pathFieldCut(input)).toBe(true);
  expect(pathFieldCut('{"file_path":"/data/a","content":"x…')).toBe(false);
});

it.each([
  ["Check the dates.", "check the dates"],
  ["PDF export.", "PDF export"],
  ["", ""],
])("puts the task %j into a sentence", (task, within) => {
  expect(lowerFirst(task)).toBe(within);
});
