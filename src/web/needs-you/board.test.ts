/*
 * Checks the needs-you board from outside: the tests fill the real stores, then read snapshots or
 * count how often a listener is called. Time stands still unless passTo moves it, so delays and
 * rests are tested to the millisecond. A board with a listener refreshes at every store change,
 * while one that is only read gathers the changes until the next getSnapshot; some tests rely on
 * the one, some on the other. Several expectations compare by identity, because what shows the
 * same must stay the same object.
 */
import type { Chat } from "@mivo/shared/records/chat";
import type { MemorySuggestion } from "@mivo/shared/records/memory-suggestion";
import type { TrainedTask } from "@mivo/shared/records/trained-task";
import type { SessionStatus, Unanswered } from "@mivo/shared/runtime/protocol/status";
import { afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import "../i18n/testing";
import { testPage } from "../device/testing";
import { resetAppData } from "../stores/lifecycle";
import { markTableLoaded } from "../stores/loaded";
import { putCachedRecords, RECORD_STORES } from "../stores/records";
import { ask, done, eventsOf, text, uuid } from "../stores/sample-session";
import { setPermissionDecision } from "../stores/send-queue";
import { appendSessionEvents } from "../stores/session-events";
import { applySessionStatuses } from "../stores/sessions";
import { watchedStore } from "../sync/session-histories";
import { lateRunStore } from "../tasks/next-runs";
import { createNeedsYouBoard } from "./board";
import { loadRequestReader } from "./request-reader";
import { chat, coworker, project, request, sessionId, status, thread } from "./sample-board";

const [FIRST, NEXT, HELPER, OTHER] = [1, 2, 3, 4].map(sessionId) as [string, string, string, string];

let time = 0;
let timers: { readonly at: number; readonly callback: () => void }[] = [];
const clock = {
  now: () => time,
  // Nothing fires by itself: a timer is kept with the moment it is due, and cancelling takes it
  // out by identity, so two timers for the same moment don't disturb each other.
  schedule(callback: () => void, ms: number) {
    const timer = { at: time + ms, callback };
    timers.push(timer);
    return () => {
      timers = timers.filter((other) => other !== timer);
    };
  },
};
/**
 * The time moves first, because the callbacks read it through now. Fired timers leave the list
 * before they run, so a timer that a callback sets stays for a later passTo.
 */
function passTo(at: number) {
  time = at;
  const fired = timers.filter((timer) => timer.at <= at);
  timers = timers.filter((timer) => !fired.includes(timer));
  for (const { callback } of fired) callback();
}

// Until a request reader is there, the board finds no requests in any session, and the approvals
// expected below would be missing.
beforeAll(loadRequestReader);
beforeEach(() => {
  testPage();
  time = 0;
  timers = [];
});
afterEach(() => {
  resetAppData();
  vi.unstubAllGlobals();
});

it("counts what a moved chat and its helper ask at the chat, the helper's after a minute", () => {
  putCachedRecords([
    coworker("ana", "Ana"),
    chat(FIRST, "ana", { session_ids: [FIRST, NEXT], title: "Trip" }),
    chat(OTHER, "ana"),
  ]);
  const board = createNeedsYouBoard(clock);
  const listener = vi.fn();
  board.subscribe(listener);
  const rowOf = (id: string) => board.getSnapshot().model.personal[0]?.chats.find((row) => row.id === id);
  expect(board.getSnapshot()).toMatchObject({ approvals: [], model: { needsYouCount: 0 } });

  const lead = status(NEXT, { pending_permission: request(1), last_event_at: 500 });
  // The helper's wait counts from its last event: 1,000 plus a minute makes 61,000.
  const helper = { parent_session_id: NEXT, pending_permission: request(2), last_event_at: 1000 };
  applySessionStatuses([lead, status(HELPER, helper)]);
  expect(board.getSnapshot().approvals).toMatchObject([
    { chatId: FIRST, sessionId: NEXT, agent: "Ana", project: "notes", chat: "Trip", helper: false },
  ]);
  // Kept to compare by identity later: what happens in one chat must not make a new row for
  // another.
  const quiet = rowOf(OTHER);
  expect(rowOf(FIRST)).toMatchObject({
    pending: 1,
    running: true,
    helpers: [{ kind: "session", waiting: true }],
  });

  // The statuses above have already called the listener; from here only the passing of time may do
  // so.
  listener.mockClear();
  passTo(60_999);
  expect(listener).not.toHaveBeenCalled();
  passTo(61_000);
  expect(listener).toHaveBeenCalledOnce();
  expect(board.getSnapshot().approvals).toMatchObject([
    { sessionId: NEXT },
    { sessionId: HELPER, helper: true },
  ]);
  expect(rowOf(FIRST)).toMatchObject({ pending: 2 });
  expect(rowOf(OTHER)).toBe(quiet);

  // The person's answer counts before the Runtime tells of it.
  setPermissionDecision(NEXT, `req_${uuid(1)}`, "allow");
  expect(board.getSnapshot().model.needsYouCount).toBe(1);
  // Nothing is left to come due once both requests are shown, so the board must not leave a timer
  // behind.
  expect(timers).toEqual([]);
});

it("counts everything that has an open answer, until the person has dealt with it", () => {
  const changes = [{ kind: "remove" as const, id: "mail" }];
  const changing = { training: "change", change_context: {}, limit_proposal: { scope: "coworker", changes } };
  const task = { coworker_id: "ana", schedules: [] } as unknown as TrainedTask;
  const note = { project_id: "shop", source: "ana", text: "Closed on Mondays" } as MemorySuggestion;
  putCachedRecords([
    coworker("ana", "Ana"),
    project("shop", "Shop"),
    chat(FIRST, "ana", { title: "Trip" }),
    chat(NEXT, "ana", changing as Partial<Chat>),
    chat(OTHER, "ana", { archived: true }),
    { table: "memory_suggestions", id: "monday", value: note },
  ]);
  // The late run names only its task; the board finds the coworker through this record, by the id
  // "count".
  RECORD_STORES.trained_tasks.set([{ id: "count", value: task }]);
  const late = {
    task_id: "count",
    title: "Count",
    project_id: "shop",
    scheduled_for: "2027-01-04T09:00:00Z",
  };
  lateRunStore.set([late]);
  const failed = (ending: Unanswered["ending"]): Partial<SessionStatus> => ({
    state: "failed",
    unanswered: [{ key: "k", ending, has_begun: true }],
  });
  // Both chats failed alike, but the second is archived and must not turn up among what waits.
  applySessionStatuses([status(FIRST, failed("failed")), status(OTHER, failed("failed"))]);
  const board = createNeedsYouBoard(clock);
  // A note and a late run have no chat here, so trim takes off the space that join leaves behind
  // them.
  const waits = () => board.getSnapshot().waiting.map(({ type, chat }) => [type, chat].join(" ").trim());
  expect(waits()).toEqual(["unfinished Trip", "limits Ask to change", "note", "late"]);
  expect(board.getSnapshot().model.needsYouCount).toBe(4);

  // The state is still failed; only the ending differs, and work that was stopped no longer waits
  // for the person.
  applySessionStatuses([status(FIRST, failed("stopped"))]);
  putCachedRecords([chat(NEXT, "ana", { ...changing, limit_proposal: null } as Partial<Chat>)]);
  lateRunStore.set([]);
  expect(waits()).toEqual(["note"]);
});

it("shows no helper while a chat is summed up for its next AI app", () => {
  putCachedRecords([coworker("ana", "Ana"), chat(FIRST, "ana")]);
  const board = createNeedsYouBoard(clock);
  const helpers = () => board.getSnapshot().model.personal[0]?.chats[0]?.helpers;
  // The second session has neither a parent nor a chat; only the continuation below says what it
  // belongs to.
  applySessionStatuses([status(HELPER, { parent_session_id: FIRST }), status(OTHER)]);
  const continuation: SessionStatus["continuation"] = {
    contract_version: 1,
    request_id: "move",
    version: 1,
    phase: "compacting",
    cancel_requested: false,
    repair_used: false,
    selected: null,
    compact_session_id: OTHER,
    target_session_id: null,
  };
  applySessionStatuses([status(FIRST, { continuation })]);
  // An array must match in length too, so a second helper made from the summing session would fail
  // here.
  expect(helpers()).toMatchObject([{ sessionId: HELPER }]);
});

it("says nothing new while a coworker works and nothing shows of it", () => {
  putCachedRecords([coworker("ana", "Ana"), chat(FIRST, "ana", { last_read_at: 1 })]);
  watchedStore.set(FIRST);
  applySessionStatuses([status(FIRST)]);
  // Somebody else who hears of a change reads the board first.
  const stop = watchedStore.subscribe(() => board.getSnapshot());
  // The callback above may name the board before it exists, since it runs only when watchedStore
  // changes.
  const board = createNeedsYouBoard(clock);
  const listener = vi.fn();
  board.subscribe(listener);
  const before = board.getSnapshot();
  appendSessionEvents(FIRST, eventsOf([text("One"), text("Two")]));
  applySessionStatuses([status(FIRST, { last_event_at: 1 })]);
  expect(board.getSnapshot()).toBe(before);
  expect(listener).not.toHaveBeenCalled();
  watchedStore.set(null);
  stop();
  // The other reader has already refreshed the board when its own turn comes. It must still emit,
  // which works because it compares with what its listeners were last told, not with the last
  // board built.
  expect(listener).toHaveBeenCalledOnce();
  expect(board.getSnapshot().chats).toMatchObject([{ unread: true, badge: { key: "status.working" } }]);
});

it("keeps the threads of a project up to date, and out of a chat's way what a teammate was asked", () => {
  putCachedRecords([
    coworker("ana", "Ana"),
    coworker("ben", "Ben"),
    project("shop", "Shop"),
    project("old", "Old", { archived: true }),
    thread("t1", "shop", "ana"),
    chat(FIRST, "ana", { project_id: "shop", thread_id: "t1" }),
    chat(OTHER, "ben", {
      project_id: "shop",
      thread_id: "t1",
      started_by_message_id: `msg_${uuid(9)}`,
      first_message: "Could you look?",
    }),
    chat(NEXT, "ana", { project_id: "old" }),
  ]);
  const asking = { pending_permission: request(1), last_event_at: 2000 };
  // The chat in the archived project asks as well, yet the count below stays at 1.
  applySessionStatuses([FIRST, OTHER, NEXT].map((id) => status(id, id === FIRST ? {} : asking)));
  const board = createNeedsYouBoard(clock);
  const threadRow = () =>
    board.getSnapshot().model.channelProjects.find(({ id }) => id === "shop")?.threads[0];
  expect(board.getSnapshot()).toMatchObject({
    approvals: [{ chatId: OTHER, agent: "Ben", project: "Shop" }],
    model: { needsYouCount: 1, hiddenChatIds: [OTHER], projects: [{ id: "shop" }] },
  });
  // The row stands for the first chat but sums up the thread: the request and the time 2000 come
  // from the teammate's session.
  expect(threadRow()).toMatchObject({
    chatId: FIRST,
    needsYouCount: 1,
    badge: { key: "status.needsYou" },
    unread: true,
    latest: { at: 2000 },
    participants: [{ name: "Ana" }, { name: "Ben" }],
  });
  appendSessionEvents(OTHER, eventsOf([text("On it"), ask(1), done]));
  applySessionStatuses([status(OTHER, { state: "done", last_event_at: 3000 })]);
  // The teammate is done, but the first chat is still at work, and that decides the badge.
  expect(threadRow()).toMatchObject({
    needsYou: false,
    preview: "On it",
    latest: { at: 3000 },
    badge: { key: "status.working" },
  });

  // Ben learns from the thread, which was read.
  putCachedRecords([thread("t1", "shop", "ana", { last_read_at: 3000 })]);
  applySessionStatuses([
    status(FIRST, { state: "done", last_event_at: 3000 }),
    status(HELPER, { learns_from: OTHER, group_id: "grp-t1", last_event_at: 4000 }),
  ]);
  // Read up to 3000, the thread stays read although the learning session has an event at 4000:
  // learning is no news of the thread.
  expect(threadRow()).toMatchObject({ unread: false, badge: { key: "status.done" } });

  // A chat elsewhere changes at the same moment.
  putCachedRecords([chat(NEXT, "ana", { project_id: "old", last_read_at: 5000 })]);
  // Nobody subscribes in this test, so this and the chat's change reach the board in one refresh.
  // The changed chats make it restructure the threads instead of updating them, and the touched
  // session must not get lost on that way.
  applySessionStatuses([status(FIRST, { state: "running", last_event_at: 5000 })]);
  expect(threadRow()).toMatchObject({ badge: { key: "status.working" } });

  const garden = { kind: "project", proposal_id: "garden", name: "Garden" } as const;
  const onboarding_proposals = [{ session_id: OTHER, turn: 1, proposals: [garden] }];
  putCachedRecords([chat(OTHER, "ben", { project_id: "shop", thread_id: "t1", onboarding_proposals })]);
  // No request is open any more; the 1 comes from the proposal, which counts at its chat's id.
  expect(threadRow()).toMatchObject({ needsYouCount: 1, badge: { key: "status.needsYou" } });
});

it("takes many chats together that arrive one page after the other", () => {
  // More than the 500 from which the board rests while tables are still loading.
  const chats = Array.from({ length: 700 }, (_, index) => chat(sessionId(index + 1), "ana"));
  const show = (count: number) => RECORD_STORES.chats.set(chats.slice(0, count));
  putCachedRecords([coworker("ana", "Ana")]);
  const board = createNeedsYouBoard(clock);
  const listener = vi.fn();
  board.subscribe(listener);
  // At 0 the first page starts a rest of 100 ms, so the board still shows none. At 100 that timer
  // takes the 550 and starts a rest of 2,000 ms, which holds back the pages of 600, 650 and 690.
  const shown = [550, 600, 650, 690].map((count, index) => {
    passTo(index * 100);
    show(count);
    return board.getSnapshot().chats.length;
  });
  // What comes at once is taken together, and what comes later after a longer rest.
  expect(shown).toEqual([0, 550, 550, 550]);
  // The second rest ends at 100 + 2,000, and the newest page is taken with those it replaced.
  passTo(2100);
  expect(board.getSnapshot().chats).toHaveLength(690);
  show(700);
  listener.mockClear();
  // The board is resting again, until 4100. The last table it needs ends the rest early, and
  // marking the others changes nothing, hence a single call.
  for (const table of Object.keys(RECORD_STORES)) markTableLoaded(table as keyof typeof RECORD_STORES);
  expect(listener).toHaveBeenCalledOnce();
  expect(board.getSnapshot().chats).toHaveLength(700);
});
