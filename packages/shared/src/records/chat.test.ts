import { describe, expect, it } from "vitest";
import { ChatSchema } from "./chat";

const session = (digit: number) => `ses_01890a5d-ac96-774b-bcce-b302099a805${digit}`;
const [first, second] = [session(1), session(2)];

const legacy = {
  version: 0,
  active_session_id: first,
  session_ids: [first],
  pending_continuation: null,
  project_id: null,
  folder: "/home/mia",
  coworker_id: "mia",
  title: "Mail",
  archived: false,
};
const chat = { ...legacy, version: 1, organization_id: "org", user_id: "user" };

const start = {
  contract_version: 1,
  session_id: first,
  request_id: "move",
  action: "start",
  reason: "removed",
  trigger_seq: null,
  candidate_harnesses: ["codex"],
  harness: null,
  model: null,
  requires: [],
  mode: "auto",
  browser: false,
};
const pending = { session_id: first, request_id: "move", start };

describe("a stored chat", () => {
  it("of version 0 gets an envelope and every default", () => {
    expect(ChatSchema.parse(legacy)).toEqual({
      ...legacy,
      version: 1,
      organization_id: null,
      user_id: null,
      thread_id: null,
      started_by_message_id: null,
      learned_through_turn: 0,
      trained_task_id: null,
      scheduled_for: null,
      ran_late: false,
      result_seen: false,
      pending_first_message: null,
      first_message: null,
      training: null,
      history_events: [],
      saved_tasks: [],
    });
  });

  it("is read with today's mode, a short title and without retired members", () => {
    const read = ChatSchema.parse({
      ...chat,
      mode: "recommended",
      title: "x".repeat(130),
      rewind: { to: 1 },
    });
    expect(read).toMatchObject({ mode: "auto", title: "x".repeat(120) });
    expect(read).not.toHaveProperty("rewind");
  });

  it("keeps a continuation of its active session", () => {
    expect(ChatSchema.parse({ ...chat, pending_continuation: pending }).pending_continuation).toEqual(
      pending,
    );
  });

  it.each([
    ["an owner in version 0", { version: 0 }, "version"],
    ["a retired mode that has no successor", { mode: "manual" }, "mode"],
    ["a long generated title", { generated_title: "x".repeat(121) }, "generated_title"],
    ["an active session that is not the last", { session_ids: [first, second] }, ""],
    ["a session twice", { session_ids: [first, first] }, "session_ids"],
    [
      "a move of another session",
      { active_session_id: second, session_ids: [first, second], pending_continuation: pending },
      "",
    ],
    ["a move under another request", { pending_continuation: { ...pending, request_id: "other" } }, ""],
    ["neither project nor folder", { folder: undefined }, "folder"],
    ["a project and a folder", { project_id: "a" }, "folder"],
    ["a thread without a project", { thread_id: "a" }, "thread_id"],
    [
      "more resume keys than are kept",
      { limit_resume_keys: Array(21).fill(crypto.randomUUID()) },
      "limit_resume_keys",
    ],
  ])("with %s is refused", (_fault, change, path) => {
    const issues = ChatSchema.safeParse({ ...chat, ...change }).error?.issues;
    expect(issues?.map((issue) => issue.path.join("."))).toEqual([path]);
  });
});
