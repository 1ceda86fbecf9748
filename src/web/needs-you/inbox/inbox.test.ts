/*
 * Checks the inbox logic without rendering: grouping, settling together, closing a to-do and
 * summing up a run. Small builders make the approvals and to-dos, and scripted answers stand in
 * for the runtime, each taken off its list as a call comes in. The order of those lists is thus
 * the story of a test, and an emptied list shows that each step was reached.
 */
import { callerOver } from "@mivo/shared/runtime/calling/call";
import type { JsonValue } from "@mivo/shared/values/json";
import { afterEach, expect, it } from "vitest";
import "../../i18n/testing";
import { setCurrentRuntime } from "../../stores/current-runtime";
import { currentDraft, draftIds } from "../../stores/drafts";
import { EMPTY_LOG, mergeEvents } from "../../stores/event-log";
import { notifyRecordGone, resetAppData } from "../../stores/lifecycle";
import { call, done, eventsOf, result, text } from "../../stores/sample-session";
import { clearToasts, toastStore } from "../../ui/toasts";
import type { NeedsYouApproval, RequestApproval } from "../approvals-of-chats";
import { sessionId } from "../sample-board";
import type { TodoRow } from "../todos";
import type { LateTask, UnfinishedChat } from "../waiting";
import { inboxGroups } from "./groups";
import { runSummary } from "./run-summary";
import { type BulkAttempt, canTryAgain, settleTogether } from "./settle-together";
import { todoAnswerText } from "./todo-answer";
import { todoClosing } from "./todo-closing";

// Runtime, app data and toasts are shared by the whole module, so anything left over would show up
// in the next test.
afterEach(() => {
  setCurrentRuntime(null);
  resetAppData();
  clearToasts();
});

const names = { agent: "Ana", project: "Shop", chat: "Plan" };
/**
 * The number sets the session, the chat, the request id and the time, so request(1) and request(2)
 * belong to different chats. The cast is needed because only the fields that these tests use are
 * filled in.
 */
const request = (number: number, fields: Partial<RequestApproval> = {}): RequestApproval =>
  ({
    type: "request",
    sessionId: sessionId(number),
    chatId: sessionId(number),
    requestId: `req-${number}`,
    ...names,
    question: false,
    questionTitle: null,
    at: number,
    ...fields,
  }) as RequestApproval;
/**
 * Without a generation there is no version to send along, and the row cannot be dismissed together
 * with others.
 */
const todo = (id: string, generation?: number): TodoRow => ({
  type: "todo",
  id,
  ...names,
  chatId: sessionId(9),
  generation,
  task: {
    version: 1,
    organization_id: null,
    user_id: null,
    session_id: sessionId(9),
    coworker_id: "ana",
    project_id: null,
    title: "Buy flour",
    details: null,
    request_id: "1",
    after_seq: 0,
    created_at: "2027-01-01T09:00:00Z",
  },
});
// Covers each way a group gets its id: from the thread, from the chat, from project and agent, and
// from the project of a limit.
it("gathers what a thread's chats ask, and offers to settle together only what needs no answer of its own", () => {
  // Comes first in the input although its group is expected last, since limits follow all chats
  // whatever their order.
  const removal = {
    type: "removal",
    sessionId: "limit:l",
    chatId: null,
    requestId: "l",
    at: 0,
    ...names,
    removalVersion: 1,
    removalProjectId: "shop",
    removalText: "No mail",
    scheduled: false,
    waiting: 0,
  } as NeedsYouApproval;
  // Needs more than a yes, so request 3 must end up without a bulk action.
  const folderConfirmation = { action: "delete", folder: "old" } as const;
  const late = { type: "late", ...names, chat: "", chatId: null, taskId: "t", projectId: "shop" } as LateTask;
  const unfinished = { type: "unfinished", ...names, chatId: sessionId(4), begun: true } as UnfinishedChat;
  const asked = [removal, request(1), request(2, { question: true }), request(3, { folderConfirmation })];
  // Chat 3 alone has no thread and falls back to its own id, title and agent. The late task has no
  // chat at all, so threadOf is not asked and its group is Shop:Ana.
  const groups = inboxGroups([...asked, todo("seen", 4), todo("unseen"), late, unfinished], (chatId) =>
    chatId === sessionId(3) ? undefined : { id: "thread", title: "Opening", lead: "Bob" },
  );
  // In the thread the rows keep the order of the input: the plain request, the question, the to-do
  // with generation 4, the one without, and the unfinished chat. Only the first and the third can
  // be settled together.
  expect(
    groups.map(({ id, chat, agent, rows }) => [id, chat, agent, rows.map(({ bulk }) => bulk?.action)]),
  ).toEqual([
    ["thread", "Opening", "Bob", ["approve_requests", undefined, "dismiss_todos", undefined, undefined]],
    [sessionId(3), "Plan", "Ana", [undefined]],
    ["Shop:Ana", "", "Ana", [undefined]],
    ["removals:shop", "", null, [undefined]],
  ]);
});

it("repeats a call that got no answer, and afterwards only what failed", async () => {
  // With no threads the two requests form two groups, which are flattened into the two rows of one
  // attempt.
  const rows = inboxGroups([request(1), request(2)], () => undefined).flatMap((group) => group.rows);
  const sent: { readonly key: JsonValue; readonly items: readonly { readonly id: string }[] }[] = [];
  // One entry per call: null makes the first call fail as a whole, the second settles req-1 but
  // not req-2, and the third finds req-2 settled already.
  const answers = [
    null,
    {
      outcomes: [
        { id: "req-1", status: "done" },
        { id: "req-2", status: "failed" },
      ],
    },
    { outcomes: [{ id: "req-2", status: "already_settled" }] },
  ];
  setCurrentRuntime(
    callerOver({
      async callTool({ arguments: given }) {
        sent.push(given as (typeof sent)[number]);
        const structuredContent = answers.shift();
        return structuredContent
          ? { structuredContent }
          : { isError: true, structuredContent: { code: "internal_error", message: "No answer" } };
      },
    }),
  );
  let attempt: BulkAttempt = {
    threadId: "thread",
    action: "approve_requests",
    rows,
    outcomes: null,
    key: null,
  };
  const left: boolean[] = [];
  // Each round feeds the previous attempt back in, as the dialog does when the person tries again.
  for (let tries = 0; tries < 3; tries += 1) {
    attempt = await settleTogether(attempt);
    left.push(canTryAgain(attempt));
  }
  // After the third call nothing is left to repeat, because already_settled counts as an end just
  // as done does.
  expect(left).toEqual([true, true, false]);
  expect([...(attempt.outcomes ?? [])]).toEqual([
    ["req-1", "done"],
    ["req-2", "already_settled"],
  ]);
  // After a call without an answer, the repeat has to be identical, key included. Once outcomes
  // are known, the rest is a new call with a new key that leaves out req-1.
  expect(sent[1]).toEqual(sent[0]);
  expect(sent[2]?.key).not.toBe(sent[1]?.key);
  expect(sent[2]?.items.map(({ id }) => id)).toEqual(["req-2"]);
});

it.each([
  [{ kind: "dismiss", reason: "  " }, "Dismissed: Call Eva."],
  [{ kind: "dismiss", reason: " Later " }, "Dismissed: Call Eva. Reason: Later"],
  [{ kind: "done", note: " ", files: [] }, "Marked done: Call Eva."],
  [
    { kind: "done", note: "She agrees", files: ["/a b", "/c"] },
    "Marked done: Call Eva. Note: She agrees\nFiles:\n- /a b\n- /c",
  ],
] as const)("tells a coworker of a to-do: %j", (answer, message) => {
  // A reason or note of nothing but spaces counts as none, and spaces around a real one are cut.
  expect(todoAnswerText("Call Eva", answer)).toBe(message);
});

// Three tries are needed: the first send fails, the second send works but the removal fails, and
// the third only has to remove.
it("tells the coworker once, however often a to-do has to be closed", async () => {
  const keys: string[] = [];
  // The first send and the first removal fail, the second of each succeeds.
  const sends = [false, true];
  const removals = [false, true];
  const closing = todoClosing(todo("todo"), {
    async send(_, { key }) {
      keys.push(key);
      if (sends.shift()) return { ok: true };
      return { ok: false, error: { code: "internal_error", message: "" } };
    },
    async remove(id) {
      // A successful removal also announces that the record is gone, and the draft is expected to
      // have disappeared by the end.
      const isRemoved = removals.shift() === true;
      if (isRemoved) notifyRecordGone("user_tasks", id);
      return isRemoved;
    },
    pick: async () => ({ ok: true, documents: [] }),
  });
  closing.open("done");
  closing.setNote("Two bags");
  const toast = () => toastStore.getSnapshot()[0];
  await closing.submit();
  expect(toast()?.title.key).toBe("needsYou.todo.notSent");
  // The second try goes through the action of the toast, which returns nothing to wait for, hence
  // the polling.
  toast()?.action?.onClick();
  await expect.poll(() => toast()?.title.key).toBe("needsYou.todo.saveFailedTitle");
  // The page may have been loaded anew since.
  expect([...draftIds()].map((id) => currentDraft(id).text)).toEqual([
    expect.stringMatching(/"Two bags".*"delivered":true/),
  ]);
  // The draft already says delivered, so this try goes straight to the removal and sends no second
  // message.
  await closing.submit();
  // Both sends carried the same key, so the repeat can be recognised as the same message.
  expect(new Set(keys).size).toBe(1);
  // Two sends in all, both removal results used up, and neither a draft nor a toast left behind.
  expect([keys.length, removals, [...draftIds()], toastStore.getSnapshot()]).toEqual([2, [], [], []]);
});

it.each([
  [
    "its last words",
    [text("I look."), call("1"), result("1"), text("\n## Sold\nTwelve"), text("Bye"), done],
    "Sold",
  ],
  ["what it said first of several things", [text("Sold twelve."), text("Bye"), done], "Sold twelve."],
  ["nothing where it only worked", [text("I look."), call("1"), result("1"), done], ""],
])("sums up a run by %s", (_, steps, summary) => {
  expect(runSummary(mergeEvents(EMPTY_LOG, eventsOf(steps)).log)).toBe(summary);
});
