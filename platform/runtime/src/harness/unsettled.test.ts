import type { SessionUpdate } from "@agentclientprotocol/sdk";
import { expect, it } from "vitest";
import { missedServersIn } from "./unsettled";

const notice = (title: string, description: string): SessionUpdate => ({
  sessionUpdate: "notice",
  severity: "warning",
  title,
  description,
});
const POLICY = `Your organization's managed settings (disableSideloadFlags) let Claude Code use MCP servers only from sources that your administrator approved.`;

it.each([
  [
    notice('MCP server "Mail" failed to start', "Its tools are unavailable in this session."),
    ["Mail"],
    "could_not_connect",
  ],
  [
    notice(
      "2 MCP servers failed to start",
      `The tools of "Mail" and "Notes" are unavailable in this session. ${POLICY}`,
    ),
    ["Mail", "Notes"],
    "ai_app_refused",
  ],
  [
    { sessionUpdate: "tool_call", toolCallId: "mcp_startup.Mail.1", title: "Mail" } as const,
    ["Mail"],
    "could_not_connect",
  ],
  [notice("Claude reported a notice", 'About "Mail"'), [], null],
])("reads which servers an app does without: %j", (update, names, reason) => {
  expect(missedServersIn(update)).toEqual(names.map((name) => ({ name, reason })));
});
