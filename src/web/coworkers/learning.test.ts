import { parseLearnedChanges } from "@mivo/shared/coworkers/learned";
import type { SessionListEntry } from "@mivo/shared/runtime/protocol/tools";
import { expect, it } from "vitest";
import type { RecordRow } from "../stores/records";
import { findLearningReviews, learnedItems } from "./learning";

const chat = (id: string, value: object = {}) =>
  ({
    id,
    value: { title: "Offers", coworker_id: "ada", project_id: null, trained_task_id: null, ...value },
  }) as RecordRow<"chats">;
const chats = [chat("ses_a"), chat("ses_b", { trained_task_id: "t" })];

const entry = (session_id: string, more: Partial<SessionListEntry> = {}) =>
  ({
    session_id,
    group_id: "g",
    cwd: "/mivo/coworkers/ada",
    state: "running",
    created_at: 120_000,
    ...more,
  }) as SessionListEntry;
const prompt = (id: string) => `Review the work in the Runtime session ${id} and update your files.`;
const listed = [entry("ses_a", { cwd: "/shop" }), entry("ses_b", { cwd: "/shop" })];
const writing = [{ type: "tool_call", payload: { input: '{"source":"chat:ses_b"}' } }];

it.each([
  ["the first prompt", { first_prompt: prompt("ses_a") }, [], "ses_a"],
  ["a Windows folder", { first_prompt: prompt("ses_a"), cwd: "C:\\mivo\\coworkers\\ada\\" }, [], "ses_a"],
  ["a step, where there is no first prompt", {}, writing, "ses_b"],
  ["no chat, although a step names one", { first_prompt: prompt("ses_c") }, writing, null],
  ["another coworker's folder", { first_prompt: prompt("ses_a"), cwd: "/mivo/coworkers/bo" }, [], null],
  ["another group", { first_prompt: prompt("ses_a"), group_id: "h" }, [], null],
] as const)("tells by %s what a session learns from", (_, more, events, workId) => {
  const found = findLearningReviews({
    chats,
    listed: [...listed, entry("ses_x", more)],
    statuses: new Map(),
    events: new Map([["ses_x", events as never]]),
  });
  expect(found.map((review) => review.workId)).toEqual(workId === null ? [] : [workId]);
});

it("names scheduled runs as such", () => {
  const [review] = findLearningReviews({
    chats,
    listed: [...listed, entry("ses_x", { first_prompt: prompt("ses_b") })],
    statuses: new Map(),
    events: new Map(),
  });
  expect(review).toMatchObject({
    work: { chat: "", chatId: "ses_b" },
    run: { source: "scheduled:ses_b", at: "1970-01-01T00:01:00.000Z" },
  });
});

it("lists what was learned, the newest first, and leaves out what is no change", () => {
  const change = (text: string, source: string, at: string, kind = "habit") => ({ kind, text, source, at });
  const noon = "2027-01-04T12:00:00Z";
  const changes = [
    change("  From a chat ", "chat:ses_a", noon),
    change("From a run", "scheduled:ses_b", noon),
    change("From a gone chat", "chat:ses_z", "2027-01-04T14:00:00+01:00"),
    change("A lesson", "chat:ses_a", noon, "lesson"),
  ];
  const items = learnedItems(parseLearnedChanges(JSON.stringify({ changes })), (id) =>
    chats.find((one) => one.id === id),
  );
  expect(items.map((item) => [item.text, item.chat])).toEqual([
    ["From a gone chat", undefined],
    ["From a run", null],
    ["From a chat", { id: "ses_a", title: "Offers" }],
  ]);
  for (const text of [null, "", "{", "[]"]) expect(parseLearnedChanges(text)).toEqual([]);
});
