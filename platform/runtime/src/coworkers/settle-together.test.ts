import { StatusOutputSchema } from "@mivo/shared/runtime/protocol/status";
import { afterAll, expect, it, vi } from "vitest";
import { startTestDaemon } from "../daemon/testing";

const owner = { organization_id: "o", user_id: "u" };
const { home, daemon, call, stop } = await startTestDaemon();
afterAll(stop);

async function startAsking(
  coworker_id: string,
  thread_id: string | null,
): Promise<{ id: string; request_id: string }> {
  const place = { coworker_id, project_id: thread_id && "plans", thread_id };
  const first_delivery = { ...place, title: "Hi", message: "run rm notes.txt" };
  const app_scope = JSON.stringify([owner.organization_id, owner.user_id, "local"]);
  const { session_id } = await call("spawn", { cwd: home, harness: "claude", app_scope, first_delivery });
  const status = async () => StatusOutputSchema.parse(await call("status", { session_id }));
  const asked = await vi.waitFor(async () => {
    const { pending_permission } = await status();
    if (!pending_permission) throw new Error("nothing is asked yet");
    return pending_permission;
  });
  return { id: String(session_id), request_id: asked.request_id };
}

it("approves what a thread's coworkers ask, once, and nothing of another thread or that is settled", async () => {
  const thread_id = crypto.randomUUID();
  const [one, two, settled, other] = await Promise.all([
    startAsking("ada", thread_id),
    startAsking("ben", thread_id),
    startAsking("cleo", thread_id),
    startAsking("ada", null),
  ]);
  const reply = { request_id: settled.request_id, decision: "deny" };
  await call("send", { session_id: settled.id, permission_reply: reply });

  const items = [one, two, settled, other].map(({ id, request_id }) => ({
    id: request_id,
    session_id: id,
    request_id,
  }));
  const key = crypto.randomUUID();
  const approve = (again: object = {}) =>
    call("needs_thread_action", { thread_id, action: "approve_requests", items, key, ...again });
  const statusesOf = ({ outcomes }: Record<string, unknown>) =>
    (outcomes as readonly { readonly status: string }[]).map(({ status }) => status);

  const answer = await approve();
  expect(statusesOf(answer)).toEqual(["done", "done", "already_settled", "changed"]);
  expect(await approve()).toEqual(answer);
  const later = await approve({ key: crypto.randomUUID() });
  expect(statusesOf(later)).toEqual([...Array(3).fill("already_settled"), "changed"]);
  expect((await call("status", { session_id: other.id })).pending_permission).toBeTruthy();

  const todo = { coworker_id: "ada", project_id: null, title: "Call", details: null, request_id: "1" };
  const value = { version: 1, ...owner, ...todo, session_id: one.id, after_seq: 1, created_at: "2027-01-01" };
  for (const id of ["seen", "rewritten"]) await call("records_put", { collection: "user_tasks", id, value });
  await call("records_put", {
    collection: "user_tasks",
    id: "rewritten",
    value: { ...value, title: "Mail" },
  });
  const todos = ["seen", "rewritten", "gone"].map((id) => ({ id, session_id: one.id, if_version: 1 }));
  const dismissal = { thread_id: one.id, action: "dismiss_todos", items: todos, key: crypto.randomUUID() };
  expect(statusesOf(await call("needs_thread_action", dismissal))).toEqual([
    "done",
    "changed",
    "already_settled",
  ]);
  expect(daemon.context.records.get("user_tasks", "rewritten")).not.toBeNull();
});
