import { mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { parseLearnedChanges } from "@mivo/shared/coworkers/learned";
import { type Chat, ChatSchema } from "@mivo/shared/records/chat";
import { chatDraftKey } from "@mivo/shared/records/draft";
import { LimitPolicySchema } from "@mivo/shared/records/hard-limit";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { startTestDaemon } from "../daemon/testing";
import { startHelper } from "../sessions/team";
import { whenToLearn } from "./due";

const MINUTE = 60_000;
const done = {
  state: "done",
  isWaiting: false,
  isWriting: false,
  isScheduled: false,
  isArchived: false,
} as const;

it.each([
  ["a chat that just fell silent", { quietMs: 2 * MINUTE }, "later"],
  ["a silent chat", { quietMs: 10 * MINUTE }, "now"],
  ["a run that just ended", { quietMs: MINUTE, isScheduled: true }, "now"],
  ["a chat that was put away", { quietMs: MINUTE, isArchived: true, isWriting: true }, "now"],
  ["a chat in which the person writes", { quietMs: 20 * MINUTE, isWriting: true }, "later"],
  ["a coworker that waits", { quietMs: 20 * MINUTE, isWaiting: true }, "later"],
  ["work that goes on", { quietMs: 20 * MINUTE, state: "running" }, "never"],
  ["work that was stopped", { quietMs: 20 * MINUTE, state: "cancelled" }, "never"],
  ["work of last week", { quietMs: 7 * 24 * 60 * MINUTE }, "never"],
] as const)("knows when to learn from %s", (_, work, when) => {
  expect(whenToLearn({ ...done, ...work })).toBe(when);
});

// A scripted coworker works, and the clock is moved.

const owner = { organization_id: "o", user_id: "u" };
const app_scope = '["o","u","local"]';
let now = Date.now();
const { home, daemon, call, stop } = await startTestDaemon({ now: () => now });
afterAll(stop);

beforeAll(async () => {
  await call("schedule_account", { account: owner });
  const put = (collection: string, id: string, value: object) =>
    daemon.context.records.put(collection, id, { version: 1, ...owner, ...value });
  put("coworkers", "ada", { name: "Ada", engine: "claude", model: null });
  put("projects", "shop", { name: "Shop", folder: join(home, "shop"), group_id: null });
  mkdirSync(join(home, "shop"));
});

const chatOf = (id: string): Chat => ChatSchema.parse(daemon.context.records.get("chats", id)?.value);
const isIdle = (id: string, turns: number) =>
  vi.waitFor(() => expect(daemon.context.sessions.status(id)).toMatchObject({ state: "done", turns }));
const file = (name: string) => readFileSync(join(home, "runtime/coworkers/ada", name), "utf8");
const reviews = () =>
  daemon.context.sessions
    .list({ open: false, limit: 100 })
    .sessions.filter(({ first_prompt }) => first_prompt?.startsWith("Review the work"));

async function lookAfter(minutes: number): Promise<void> {
  now += minutes * MINUTE;
  await daemon.context.learning.look();
}

/** A chat with Ada in the shop. */
async function begin(title: string, message: string): Promise<string> {
  const { session_id } = await call("spawn", {
    cwd: join(home, "shop"),
    harness: "claude",
    app_scope,
    first_delivery: { coworker_id: "ada", project_id: "shop", thread_id: null, title, message },
  });
  return String(session_id);
}

it("has a coworker learn from its work once, after it is over", async () => {
  const chat = await begin("Offers", "learn Write offers: say Here is the offer");
  await isIdle(chat, 1);
  const message =
    "Never promise a date\nremember to greet by name\nnext time in Write offers: say Yours, Ada";
  await call("send", { session_id: chat, message });
  await isIdle(chat, 2);

  await lookAfter(2);
  expect(reviews()).toEqual([]);
  const draft = ["drafts", chatDraftKey(chat)] as const;
  daemon.context.records.put(...draft, { version: 1, ...owner, text: "And" });
  await lookAfter(10);
  expect(reviews()).toEqual([]);
  daemon.context.records.remove(...draft);
  await lookAfter(0);
  await vi.waitFor(() => expect(chatOf(chat).learned_through_turn).toBe(2));
  const [review, ...others] = reviews();
  expect(others).toEqual([]);
  expect(review).toMatchObject({
    cwd: join(home, "runtime/coworkers/ada"),
    parent_session_id: null,
    learns_from: chat,
    group_id: daemon.context.sessions.status(chat)?.group_id,
  });
  expect(parseLearnedChanges(file("learned.json"))).toMatchObject([
    { kind: "standard", text: "Never promise a date", source: `chat:${chat}`, task: null },
    { kind: "habit", text: "Greet by name" },
    { kind: "task", task: "write-offers" },
  ]);
  expect(file("AGENTS.md")).toContain("- Never promise a date");
  expect(file("skills/write-offers/SKILL.md")).toContain("2. say Yours, Ada");
  expect(chatOf(chat).history_events).toMatchObject([
    { kind: "improved_task", task: "Write offers", session_id: chat },
    { kind: "learned", count: 2, session_id: chat },
  ]);
  // So the page sees that it is over, and reads the file again.
  await vi.waitFor(() =>
    expect(daemon.context.sessions.status(review?.session_id ?? "")).toMatchObject({ state: "cancelled" }),
  );

  await lookAfter(60);
  expect(reviews()).toHaveLength(1);

  // One word about work that was learned from before is enough.
  await call("send", { session_id: chat, message: "always name the price" });
  await isIdle(chat, 3);
  await lookAfter(10);
  await vi.waitFor(() => expect(chatOf(chat).learned_through_turn).toBe(3));
  expect(file("AGENTS.md")).toContain("- Always name the price");
});

it("lets the person go first, and learns from all of it afterwards", async () => {
  const chat = await begin("Prices", "always round prices\nrun echo fine");
  const asked = await vi.waitFor(() => {
    const request = daemon.context.sessions.status(chat)?.pending_permission;
    expect(request).toBeTruthy();
    return request?.request_id ?? "";
  });
  daemon.context.sessions.answerPermission(chat, { request_id: asked, decision: "allow" });
  await isIdle(chat, 1);
  const before = reviews().length;
  await lookAfter(10);
  await daemon.context.sessions.send({ session_id: chat, message: "never use cents", steer: false });
  const isOver = (count: number) =>
    vi.waitFor(() =>
      expect(reviews().map(({ state }) => state)).toEqual(
        Array.from({ length: before + count }, () => "cancelled"),
      ),
    );
  await isOver(1);
  await isIdle(chat, 2);
  expect(chatOf(chat).learned_through_turn).toBe(0);
  await lookAfter(10);
  await isOver(2);
  const learned = parseLearnedChanges(file("learned.json")).filter(({ source }) => source === `chat:${chat}`);
  expect(learned.map(({ text }) => text)).toEqual(["Always round prices", "Never use cents"]);
});

it("spends nothing on small talk", async () => {
  const chat = await begin("Hi", "say Hello");
  await isIdle(chat, 1);
  const before = reviews().length;
  await lookAfter(30);
  expect(reviews()).toHaveLength(before);
});

it("learns what the person wants to be remembered, though they said nothing else", async () => {
  const chat = await begin("Manners", "Remember to be kind");
  await isIdle(chat, 1);
  await lookAfter(12);
  await vi.waitFor(() => expect(file("AGENTS.md")).toContain("- Be kind"));
});

it("keeps nothing of a chat that is removed while its coworker learns from it", async () => {
  const chat = await begin("Secrets", "learn Keep secrets: say Hush");
  await isIdle(chat, 1);
  const own = () => reviews().filter(({ first_prompt }) => first_prompt?.includes(chat));
  await lookAfter(12);
  await vi.waitFor(async () => {
    await lookAfter(0);
    expect(own().length).toBe(1);
  });
  const removal = { target: "chat", action: "remove", id: chat, confirmed: true };
  expect(await call("app_lifecycle", removal)).toMatchObject({ state: "done" });
  expect(own()).toEqual([]);
});

it("holds its helpers to the limits of the chat that it learns from", async () => {
  const policy = LimitPolicySchema.parse({ kind: "readFiles", read_paths: ["secret/"] });
  const limit = { project_id: null, text: "Keep out of secret", mode: "enforced", policy };
  const { records, sessions } = daemon.context;
  records.put("hard_limits", "secret", { version: 1, ...owner, coworker_id: "ada", ...limit });
  const [review] = reviews();
  if (!review) throw new Error("Nothing was learned from");
  const { session_id, cwd } = review;
  const helper = await startHelper(daemon.context, session_id, { prompt: "say Hello" });
  for (const id of [session_id, helper.session_id]) {
    const input = { file_path: join(cwd, "secret/plan.txt") };
    expect(await sessions.checkCall(id, { id: null, tool: "Read", input, cwd })).toBe(limit.text);
  }
});
