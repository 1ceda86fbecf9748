import { redactText } from "@mivo/shared/redaction/report-redact";
import type { FeedbackRequest } from "@mivo/shared/report/telemetry";
import { expect, it } from "vitest";
import { buildReportDiagnostics, redactPathText } from "./diagnostics";

const session = "ses_0199f2a0-0000-7000-8000-000000000001";
const build = (request: Partial<FeedbackRequest>, config = "", appLog = "", log = "") =>
  buildReportDiagnostics(
    {
      redact: (text, email) => redactText(text, "/home/ana", email),
      appLog: async () => appLog,
      runtimeConfig: async () => config,
    },
    { type: "feedback", description: "It stopped", ...request },
    "ana@example.org",
    [{ filename: "runtime.log", data: log }],
  );

it.each([
  [String.raw`Could not open C:\Users\Ana\x y.txt`, "Could not open [redacted]"],
  ["open '/home/ana/x y' failed", "open '[redacted]' failed"],
  ['"a \\" ~/b" and either/or, 1/2', '"[redacted]" and either/or, 1/2'],
  ["it's in /tmp/x\nand goes on", "it's in [redacted]\nand goes on"],
  ["\\\\server\\share", "[redacted]"],
])("tells %j without paths", (text, redacted) => {
  expect(redactPathText(text)).toBe(redacted);
});

it("fits whatever the application knows into the report", async () => {
  const harness = { installed: true, version: "1.2", enabled: true, logged_in: true, health: "healthy" };
  const more = { routing_reason: "available", command_path: "/home/ana/bin/codex" };
  const { contexts } = await build(
    {
      harnesses: [{ id: "codex", ...harness, ...more }, { id: "my app", ...harness, ...more }, "x"],
      settings: { old: "x".repeat(20_000), theme: "dark", folder: "/home/ana/letters" },
      sessions: Array.from({ length: 500 }, () => ({
        session_id: session,
        parent_session_id: null,
        state: "idle",
        mode: "auto",
        isolation: null,
        harness: "codex",
        model: "secret-model",
        waiting: null,
      })),
    },
    `${'folder = "/srv/x"\n'.repeat(2000)}last = 1`,
  );
  expect(contexts.harnesses).toEqual({
    codex: { ...harness, added: null, routing_reason: "available" },
  });
  expect(contexts.settings).toEqual({ theme: "dark", folder: "[redacted]" });
  const { count, sessions } = contexts.sessions as { count: number; sessions: unknown[] };
  expect(count).toBe(500);
  expect(sessions[0]).toEqual({ session_id: session, state: "idle", engine: "codex" });
  const size = JSON.stringify(sessions).length;
  expect(size).toBeGreaterThan(29_800);
  expect(size).toBeLessThanOrEqual(30_000);
  const { toml } = contexts.runtime_config as { toml: string };
  expect(toml.length).toBeLessThanOrEqual(15_000);
  expect(toml).toMatch(/^folder = "\[redacted\]"\n(?:.*\n)*last = 1$/);
});

it("names when the last errors happened, not what they said", async () => {
  const lines = Array.from(
    { length: 8 },
    (_, second) => `2026-03-01T12:00:0${second}.000Z error no ${second}`,
  );
  const warning = "2026-03-01T12:00:09.000Z error renderer warning: slow";
  const { recentErrors } = await build({}, "", [...lines, warning, "a second line"].join("\n"));
  expect(recentErrors).toHaveLength(5);
  expect(JSON.parse(recentErrors[4] ?? "")).toEqual({
    timestamp: Date.parse("2026-03-01T12:00:07Z") / 1000,
    level: "error",
  });
});

it("tells what led up to the report, in its order", async () => {
  const at = Date.parse("2026-03-01T12:00:00Z");
  const event = (offset: number, type: string, payload: object) => ({ at: at + offset, type, payload });
  const runtimeLine = { ts: "2026-03-01T12:00:01.500Z", level: "warn", msg: "slow", token: "hunter2" };
  const { breadcrumbs, contexts, tags } = await build(
    {
      chat: {
        session_id: session,
        state: "idle",
        mode: "yolo",
        engine: "claude",
        model: null,
        helpers: [],
        events: [
          event(0, "tool_call", { tool: "Read", call_id: "1", input: `password=hunter2 ${"x".repeat(900)}` }),
          event(2500, "tool_result", { call_id: "1", is_error: true, output: "gone" }),
          event(3000, "permission_request", { tool: "Bash", mode: "yolo", origin: "engine", input: "rm x" }),
          event(3000, "no token", {}),
        ],
      },
      activity: [
        { timestamp: at / 1000 + 1, category: "runtime", data: { tool: "send", code: "forbidden" } },
        { timestamp: at / 1000 + 4, category: "navigation", data: { screen: "chat" } },
      ],
    },
    "",
    "",
    `${JSON.stringify(runtimeLine)}\nno JSON`,
  );
  expect(breadcrumbs.map(({ category, level, data }) => [category, level, data])).toEqual([
    [
      "chat",
      "info",
      {
        kind: "tool_call",
        status: "started",
        tool: "Read",
        input_length: 917,
      },
    ],
    ["runtime", "error", { tool: "send", code: "forbidden" }],
    ["runtime.log", "warning", { token: "‹secret›" }],
    [
      "chat",
      "error",
      { kind: "tool_result", status: "error", tool: "Read", duration_ms: 2500, output_length: 4 },
    ],
    [
      "chat",
      "info",
      { kind: "permission_request", status: "waiting", tool: "Bash", mode: "yolo", origin: "engine" },
    ],
    ["navigation", "info", { screen: "chat" }],
  ]);
  expect(contexts.chat).not.toHaveProperty("events");
  expect(tags).toEqual({ session_id: session, mode: "yolo", engine: "claude" });
});

it("makes do with the timeline when nobody kept a trail", async () => {
  const { breadcrumbs } = await build({
    timeline: [
      { at: 2000, kind: "view", screen: "chat" },
      { at: 1000, kind: "failure", action: "chat", tool: "spawn", file: null, code: "x", reason: null },
    ],
  });
  expect(breadcrumbs.map(({ timestamp, category, level }) => [timestamp, category, level])).toEqual([
    [1, "failure", "error"],
    [2, "navigation", "info"],
  ]);
});
