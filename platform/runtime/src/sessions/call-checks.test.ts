import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { LimitPolicySchema } from "@mivo/shared/records/hard-limit";
import { expect, it, vi } from "vitest";
import { createCallChecks } from "./call-checks";

it("takes a yes under a limit for that call alone, not for a later one with the same input", async () => {
  const cwd = mkdtempSync(join(tmpdir(), "mivo-call-checks-"));
  const policy = LimitPolicySchema.parse({ commands: ["git push"] });
  const limit = { id: "l", text: "Ask before you push", mode: "ask_first", policy };
  const forJudge = vi.fn(async () => [limit]);
  const ports = {
    context: { limits: { forJudge }, directory: join(cwd, "runtime"), environment: {}, log: () => {} },
    store: { limitsPlaceOf: () => ({}), askPathsOf: () => [] },
    asks: { askPermission: async () => "allow" },
    row: () => ({ cwd, harness_id: "claude", mode: "ask", writable_dirs: "[]" }),
    servers: () => [],
    fenced: () => [],
    turn: () => new AbortController().signal,
    record: () => {},
  } as unknown as Parameters<typeof createCallChecks>[1];
  const checks = createCallChecks("s", ports);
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
  rmSync(cwd, { recursive: true });
});
