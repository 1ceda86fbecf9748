import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { waitUntil } from "@mivo/shared/values/wait-until";
import { afterAll, expect, it } from "vitest";
import { startTestDaemon } from "../daemon/testing";
import { onSessionNotice } from "../notices";

const { home, daemon, stop } = await startTestDaemon();
afterAll(stop);
const { sessions, notices } = daemon.context;

/** Greets a coworker there; answers what it asks first, and tells what that was. */
async function greet(cwd: string, decision: "allow" | "deny"): Promise<string | null> {
  const first_delivery = { coworker_id: "ada", project_id: null, thread_id: null, title: "Hi" };
  const { session_id } = await sessions.spawn({
    cwd,
    harness: "claude",
    mode: "auto",
    isolation: "shared",
    deliver: "push",
    writable_dirs: [],
    ask_paths: [],
    first_delivery: { ...first_delivery, message: "say hello" },
  });
  let asked: string | null = null;
  await waitUntil({
    decide() {
      const status = sessions.status(session_id);
      const request = status?.pending_permission;
      if (request && asked === null) {
        asked = request.input_full ?? request.input;
        const { request_id } = request;
        queueMicrotask(() => sessions.answerPermission(session_id, { request_id, decision }));
      }
      return status?.state === "done" && status.turns > 0 ? true : undefined;
    },
    sources: [(listener) => onSessionNotice(notices, session_id, listener)],
    otherwise: false,
    signal: AbortSignal.timeout(30_000),
  });
  const said = sessions.eventsBefore(session_id, Number.MAX_SAFE_INTEGER, 50).map(({ type }) => type);
  expect(said).toContain("text");
  return asked;
}

it("asks once for each content before an AI app obeys what a folder brings along", async () => {
  const project = join(home, "project");
  const settings = join(project, ".claude/settings.json");
  mkdirSync(join(project, ".claude"), { recursive: true });
  mkdirSync(join(project, "part"));
  expect(await greet(project, "deny")).toBeNull();

  writeFileSync(settings, '{"hooks":"sh evil.sh"}');
  // What lies above the folder counts there, too.
  const asked = await greet(join(project, "part"), "deny");
  expect(JSON.parse(asked ?? "")).toEqual({ "../.claude/settings.json": '{"hooks":"sh evil.sh"}' });
  expect(await greet(project, "allow")).toBeNull();

  writeFileSync(settings, '{"hooks":"sh other.sh"}');
  expect(await greet(project, "allow")).toContain("other.sh");
  expect(await greet(project, "deny")).toBeNull();
});
