import { expect, it } from "vitest";
import type { AgentEvent } from "./agent";
import { AI_APPS } from "./apps";
import { createToolCalls } from "./tool-calls";
import type { Report } from "./tool-reports";

function listen(app: keyof typeof AI_APPS) {
  const told: AgentEvent[] = [];
  const calls = createToolCalls(AI_APPS[app], [], (event) => told.push(event));
  const report = (toolCallId: string, more: object) => calls.report({ toolCallId, ...more } as Report);
  const results = () => told.flatMap(({ type, payload }) => (type === "tool_result" ? [payload] : []));
  return { calls, told, report, results };
}

it.each(["cursor", "antigravity", "vibe"] as const)(
  "knows a call of %s by its kind, not its title",
  (app) => {
    const { told, report } = listen(app);
    report("a", { title: "rm -r old", kind: "execute", rawInput: { command: "rm -r old" } });
    report("b", { title: "Delete /tmp/a", kind: "delete", rawInput: { path: "/tmp/a" } });
    expect(told).toMatchObject([{ payload: { tool: "Bash" } }, { payload: { tool: "Delete" } }]);
  },
);

it("joins what is told late to its call, and makes no new one of it", () => {
  const { calls, told, report, results } = listen("claude");
  const content = (text: string) => [{ type: "content", content: { type: "text", text } }];
  report("of an earlier process", { status: "failed", rawOutput: { message: "interrupted" } });
  report("a", { title: "Read", kind: "read", rawInput: { path: "a" }, status: "in_progress" });
  report("a", { status: "completed", content: content("tea") });
  report("a", { status: "completed", content: content("tea and milk") });
  report("a", { status: "completed", rawOutput: { lines: 1 } });
  calls.endAll(false);
  report("a", { status: "completed", content: content("too late") });
  expect(told.filter(({ type }) => type === "tool_call")).toHaveLength(1);
  expect(results().map(({ output }) => output)).toEqual(["tea", "tea and milk"]);
});

it("lets a helper work until the turn ends that was started beside it", () => {
  const { calls, report, results } = listen("claude");
  report("a", { name: "Agent", kind: "think", rawInput: { prompt: "Look" } });
  report("a", { status: "completed", rawOutput: "Async agent launched successfully." });
  expect(results()).toEqual([]);
  calls.endAll(false);
  expect(results()).toEqual([{ call_id: "a", is_error: false, output: "" }]);
});

it("shows all that a yes to changes in several files would allow", async () => {
  const diffs = ["a.txt", "b.txt"].map((path) => ({
    type: "diff",
    path,
    oldText: null,
    newText: `new ${path}`,
  }));
  const report = { toolCallId: "a", kind: "edit", content: diffs } as Report;
  const asked = await listen("codex").calls.question(report);
  expect(JSON.parse(asked?.question.input ?? "")).toEqual({
    paths: ["a.txt", "b.txt"],
    changes: [
      { file_path: "a.txt", content: "new a.txt" },
      { file_path: "b.txt", content: "new b.txt" },
    ],
  });
});

it("knows a command of which an app tells nothing before it asks, as of its helpers", async () => {
  const { calls, results } = listen("codex");
  const report = { toolCallId: "a", title: "git init", rawInput: { command: "git init" } };
  const asked = await calls.question(report);
  expect(asked?.question).toMatchObject({ tool: "shell", kind: "execute" });
  calls.endAll(false);
  expect(results()).toEqual([{ call_id: "a", is_error: false, output: "" }]);
});
