/*
 * Checks how sessions that learn are matched to their chats, and how the file of learned changes
 * becomes a sorted list. Both work on plain values, so small fixtures stand in for the stores.
 */
import { parseLearnedChanges } from "@mivo/shared/coworkers/learned";
import type { SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import { expect, it } from "vitest";
import type { RecordRow } from "../stores/records";
import { findLearningReviews, learnedItems } from "./learning";

const chat = (id: string, value: object = {}) =>
  ({
    id,
    value: { title: "Offers", coworker_id: "ada", project_id: null, trained_task_id: null, ...value },
  }) as RecordRow<"chats">;
/**
 * The first is an ordinary chat; the trained task makes the second a scheduled run.
 */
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

it("finds the sessions that learn from a chat that is still there", () => {
  // Only ses_x qualifies: ses_a learns from nothing, and ses_z is not among the chats.
  const listed = [
    entry("ses_a"),
    entry("ses_x", { learns_from: "ses_a" }),
    entry("ses_y", { learns_from: "ses_z" }),
  ];
  const found = findLearningReviews({ chats, listed, statuses: new Map() });
  expect(found.map(({ sessionId, workId }) => [sessionId, workId])).toEqual([["ses_x", "ses_a"]]);
});

it("names scheduled runs as such", () => {
  const [review] = findLearningReviews({
    chats,
    listed: [entry("ses_x", { learns_from: "ses_b" })],
    statuses: new Map(),
  });
  // The run is dated 60 seconds before the session was created: 120,000 ms less 60,000 ms is one
  // minute past the epoch.
  expect(review).toMatchObject({
    work: { chat: "", chatId: "ses_b" },
    run: { source: "scheduled:ses_b", at: "1970-01-01T00:01:00.000Z" },
  });
});

it("lists what was learned, the newest first, and leaves out what is no change", () => {
  const change = (text: string, source: string, at: string, kind = "habit") => ({ kind, text, source, at });
  const noon = "2027-01-04T12:00:00Z";
  // 14:00 at +01:00 is 13:00 UTC, an hour after noon, so the third comes first. The two at noon
  // tie, and the one further down wins. The unknown kind is dropped.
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
