import { describe, expect, it } from "vitest";
import { type Chat, ChatSchema } from "./chat";
import {
  mergeChatBinding,
  mergeChatTitle,
  mergeOnboardingUsage,
  mergeRecordValue,
  type RecordFields,
} from "./merge";
import { mergeHandover, mergeProposalState } from "./merge-proposals";

const [s1, s2, s3] = [1, 2, 3].map((digit) => `ses_01890a5d-ac96-774b-bcce-b302099a805${digit}`) as [
  string,
  string,
  string,
];
const chat = (fields: Partial<Chat> = {}): Chat =>
  ChatSchema.parse({
    version: 1,
    organization_id: "acme",
    user_id: "mia",
    active_session_id: fields.session_ids?.at(-1) ?? s1,
    session_ids: [s1],
    pending_continuation: null,
    project_id: null,
    ...(!fields.project_id && { folder: "/garden" }),
    coworker_id: "ada",
    title: "Seeds",
    archived: false,
    ...fields,
  });

it.each<[what: string, base: RecordFields, local: RecordFields, server: RecordFields, merged: RecordFields]>([
  ["both changes", { a: 1, b: 1 }, { a: 2, b: 1 }, { a: 1, b: 3, c: 4 }, { a: 2, b: 3, c: 4 }],
  ["a local removal", { a: 1, b: 1 }, { b: 1 }, { a: 1, b: 3, c: 4 }, { b: 3, c: 4 }],
  [
    "the person's title over a late generated one",
    { title: "New chat" },
    { title: "Seeds", generated_title: "Seeds" },
    { title: "My seeds", title_renamed: true },
    { title: "My seeds", title_renamed: true },
  ],
  [
    "cards that either side dismissed",
    { onboarding_dismissed: ["a"] },
    { onboarding_dismissed: ["a", "b"] },
    { onboarding_dismissed: ["a", "c"] },
    { onboarding_dismissed: ["a", "c", "b"] },
  ],
])("keeps %s", (_what, base, local, server, merged) => {
  expect(mergeRecordValue(base, local, server)).toEqual(merged);
});

describe("the sessions and the place of a chat", () => {
  const grown = chat({ session_ids: [s1, s2] });
  const continuing = {
    session_id: s1,
    request_id: "move",
    start: {} as NonNullable<Chat["pending_continuation"]>["start"],
  };
  const base = chat();
  it.each<[what: string, local: Chat, server: Chat, wins: "local" | "server" | null]>([
    ["follow the server that went on", base, grown, "server"],
    ["conflict when both go on", { ...base, pending_continuation: continuing }, grown, null],
    ["keep the local continuation", grown, base, "local"],
    ["conflict when the server moved meanwhile", grown, { ...base, pending_continuation: continuing }, null],
    ["conflict after different sessions", chat({ session_ids: [s1, s3] }), grown, null],
    ["conflict in two folders", chat({ folder: "/a" }), chat({ folder: "/b" }), null],
    ["keep the only new folder", chat({ folder: "/a" }), base, "local"],
  ])("%s", (_what, local, server, wins) => {
    expect(mergeChatBinding(base, local, server)).toEqual(wins && { local, server }[wins]);
  });
});

it("unpins a chat that was archived elsewhere", () => {
  const base = chat();
  expect(mergeChatTitle(base, { ...base, pinned_at: 5 }, { ...base, archived: true })).toMatchObject({
    archived: true,
    pinned_at: undefined,
  });
});

it("never takes back what was applied or accepted", () => {
  const outcome = { key: crypto.randomUUID(), text: "Done", accepted: true };
  const mine = {
    onboarding_apply: { p: { id: "r", status: "reserved", outcome }, q: { id: "q", status: "failed" } },
  };
  const theirs = {
    onboarding_apply: { p: { id: "r", status: "applied", outcome: { ...outcome, accepted: false } } },
  };
  expect(mergeProposalState(mine, theirs).onboarding_apply).toEqual({
    p: { id: "r", status: "applied", outcome },
    q: { id: "q", status: "failed" },
  });

  const key = crypto.randomUUID();
  const handover = mergeHandover(
    { key, attempt: 2, spawn: { by: "me" }, members: { ada: { key, session_id: s1 } } },
    { key, attempt: 1, spawn: { by: "them" }, members: { ben: { key } } },
  );
  expect(handover).toEqual({
    key,
    attempt: 2,
    spawn: { by: "me" },
    members: { ada: { key, session_id: s1 }, ben: { key } },
  });
});

it("counts the first steps from the earlier sign-in", () => {
  const usage = (signed_in_at: number, milestones: string[]) => ({
    onboarding_usage: { signed_in_at, milestones, settled_cards: [] },
  });
  expect(
    mergeOnboardingUsage(usage(200, ["mivo_chat_opened"]), usage(100, ["ai_apps_done", "mivo_chat_opened"])),
  ).toEqual(usage(100, ["ai_apps_done", "mivo_chat_opened"]));
});
