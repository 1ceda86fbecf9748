import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { LimitPolicySchema } from "@mivo/shared/records/hard-limit";
import { RUNTIME_SERVER } from "@mivo/shared/tools/tables";
import { afterAll, expect, it, vi } from "vitest";
import { createCallChecks } from "./call-checks";

const cwd = mkdtempSync(join(tmpdir(), "mivo-call-checks-"));
afterAll(() => rmSync(cwd, { recursive: true }));

/** The checks of a session under one limit, whose person says yes to everything. */
function underLimit(commands: readonly string[], read_paths: readonly string[] = [], sessionMode = "ask") {
  const policy = LimitPolicySchema.parse({ commands, read_paths });
  const mode = read_paths.length > 0 ? "enforced" : "ask_first";
  const limit = { id: "l", text: "Ask before you push", mode, policy };
  const forJudge = vi.fn(async () => [limit]);
  const askPermission = vi.fn(async () => "allow");
  const turn = vi.fn(() => first);
  const begin = () => ({ asks: { askPermission }, over: new AbortController().signal });
  const first = begin();
  const ports = {
    context: {
      limits: { forJudge },
      directory: join(cwd, "runtime"),
      environment: {},
      log: () => {},
      workFolders: { allows: () => true },
    },
    store: { limitsPlaceOf: () => ({}), askPathsOf: () => [] },
    row: () => ({ cwd, harness_id: "claude", mode: sessionMode, writable_dirs: [] }),
    servers: () => [],
    endText() {},
    fenced: () => [],
    turn,
    record: () => {},
  } as unknown as Parameters<typeof createCallChecks>[1];
  return { limit, forJudge, askPermission, turn, begin, checks: createCallChecks("s", ports) };
}

it("takes a yes under a limit for that call alone, not for a later one with the same input", async () => {
  const { checks, forJudge } = underLimit(["git push"]);
  const input = { command: "git push" };
  const push = async (id: string) => {
    const reason = await checks.hooked({ id, tool: "Bash", input, cwd });
    const question = { tool: "Bash", input: input.command, description: null, kind: null };
    return { reason, answer: await checks.asked(question as never, { id, input }) };
  };
  expect(await push("first")).toEqual({ reason: null, answer: "allow" });
  forJudge.mockResolvedValue([]);
  // Null leaves it to the chat's mode, in which the person is asked.
  expect(await push("second")).toEqual({ reason: null, answer: null });
});

it("takes a yes for the call that was shown, not for what has become of it", async () => {
  const { checks, askPermission } = underLimit(["git push"]);
  const ask = (id: string, input: { readonly command: string }) =>
    checks.asked({ tool: "Bash", input: input.command, description: null, kind: null }, { id, input });
  await checks.hooked({ id: "push", tool: "Bash", input: { command: "git push", timeout: 9 }, cwd });
  // An app may put the same call in other words.
  expect([await ask("push", { command: "git push" }), askPermission.mock.calls.length]).toEqual(["allow", 1]);
  askPermission.mockResolvedValue("deny");
  expect(await ask("push", { command: "git push --force" })).toBe("deny");
});

it("keeps to a limit that was set while the person was asked", async () => {
  const { checks, limit, forJudge, askPermission } = underLimit(["git push"]);
  askPermission.mockImplementation(async () => {
    forJudge.mockResolvedValue([{ ...limit, mode: "enforced" }]);
    return "allow";
  });
  const push = { id: "push", tool: "Bash", input: { command: "git push" }, cwd };
  expect(await checks.hooked(push)).toBe(limit.text);
});

it("takes a yes to a line outside the fence once, and in the same turn", async () => {
  const { checks, askPermission, turn, begin } = underLimit([]);
  const command = "cp tool ~/.local/bin";
  const call = { id: null, tool: `mcp__${RUNTIME_SERVER}__run_outside`, input: { command }, cwd };
  const runs = async () => [await checks.outside(command), askPermission.mock.calls.length];
  await checks.hooked(call);
  expect([await runs(), await runs()]).toEqual([
    [null, 1],
    [null, 2],
  ]);
  await checks.hooked(call);
  turn.mockReturnValue(begin());
  expect(await runs()).toEqual([null, 4]);
  // Of two answers to the same line the later one counts.
  await checks.hooked(call);
  askPermission.mockResolvedValue("deny");
  await checks.hooked(call);
  expect(await runs()).toEqual([expect.any(String), 7]);
});

it("takes a yes to a step on the person's screen for the turn, as long as the limits stay the same", async () => {
  const { checks, limit, forJudge, askPermission, turn, begin } = underLimit(["git push"]);
  let steps = 0;
  const click = async () => {
    const call = { id: `call ${++steps}`, tool: "mcp__cua-driver__click", input: { x: steps, y: 1 }, cwd };
    expect(await checks.hooked(call)).toBeNull();
    return askPermission.mock.calls.length;
  };
  expect([await click(), await click(), await click()]).toEqual([1, 1, 1]);
  forJudge.mockResolvedValue([{ ...limit, text: "Ask before you push anything" }]);
  expect([await click(), await click()]).toEqual([2, 2]);
  turn.mockReturnValue(begin());
  expect([await click(), await click()]).toEqual([3, 3]);
  // A command has a question of its own.
  await checks.hooked({ id: "push", tool: "Bash", input: { command: "git push" }, cwd });
  expect(askPermission).toHaveBeenCalledTimes(4);
});

it("looks for later lines only in folders to which a line has gone that ran", async () => {
  const { checks } = underLimit([], ["secret/"]);
  const run = (command: string) => checks.hooked({ id: command, tool: "Bash", input: { command }, cwd });
  expect(await run("cd secret && ls")).not.toBeNull();
  expect(await run("ls")).toBeNull();
  expect(await run("cd docs/deep; date")).toBeNull();
  expect(await run("cat ../../secret/key.txt")).not.toBeNull();
});

it("asks about no command that only reads or renames where the coworker works", async () => {
  symlinkSync(tmpdir(), join(cwd, "elsewhere"));
  for (const name of ["here.txt", "there.txt"]) writeFileSync(join(cwd, name), "");
  const { checks } = underLimit([], [], "auto");
  const answers: Record<string, string | null> = {};
  const ask = async (command: string) => {
    const question = { tool: "Bash", input: command, description: null, kind: null };
    answers[command] = await checks.asked(question as never, { id: command, input: { command } });
  };
  const free = [
    "ls -la",
    "cd src && cat a.txt | head -3",
    "grep -rn beans .",
    "find . -name a.txt",
    "mv here.txt new.txt",
  ];
  const asked = [
    "cat ../a.txt",
    "cat elsewhere/a.txt",
    "grep -R beans .",
    "cat *.txt",
    "cat a.txt > b.txt",
    "find . -delete",
    "ls; printenv",
    "ls; kill 1",
    'cat <<< "$SHOP_KEY"',
    "./ls",
    "sudo ls",
    "npm test",
    "mv here.txt there.txt",
    "mv here.txt elsewhere/new.txt",
    'mv here.txt "$SHOP_KEY"',
    "mv elsewhere new",
  ];
  for (const command of [...free, ...asked]) await ask(command);
  expect(Object.keys(answers).filter((command) => answers[command] === "allow")).toEqual(free);
});
