/*
 * Feeds socket frames to `createSessionStreams` and checks what reaches the page's stores, and
 * when. Timers are faked, so batched frames stay put until a frame of another kind flushes them or
 * the test moves time on. Every Runtime call fails unless a test gives `callTool` another answer,
 * and the stores and streams are set up afresh before each test.
 */
import { callerOver, type RuntimeConnection } from "@mivo/shared/runtime/calling/call";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { testPage } from "../device/testing";
import { setCurrentRuntime } from "../stores/current-runtime";
import { getLiveText } from "../stores/live-text";
import { getSessionEvents } from "../stores/session-events";
import { hasPendingInteraction } from "../stores/session-messages";
import {
  applySessionStatus,
  getSessionStatus,
  resetSessionStores,
  subscribeSessionStatuses,
} from "../stores/sessions";
import { createSessionStreams, type SessionStreams } from "./session-streams";

const SESSION = "ses_0192f3a1-7c4e-7abc-8def-000000000001";
const MESSAGE = "msg_0192f3a1-7c4e-7abc-8def-000000000001";

const callTool = vi.fn<RuntimeConnection["callTool"]>();
const tools = callerOver({ callTool });
const onUnlisted = vi.fn();
const onStatusDuringLoad = vi.fn();
/**
 * Read through a function at each frame, so a test can switch it after the streams were made.
 */
let isLoading = false;
let streams: SessionStreams;

beforeEach(() => {
  testPage();
  vi.useFakeTimers();
  vi.clearAllMocks();
  // Also removes the implementation that an earlier test gave, which clearing the calls alone
  // would leave in place.
  callTool.mockReset();
  callTool.mockResolvedValue({ isError: true });
  resetSessionStores();
  isLoading = false;
  streams = createSessionStreams({
    schedule(callback, ms) {
      const timer = setTimeout(callback, ms);
      return () => clearTimeout(timer);
    },
    watch: () => {},
    unwatch: () => {},
    tools: () => tools,
    loadNumber: () => 1,
    isCurrent: () => true,
    signal: () => new AbortController().signal,
    isLoading: () => isLoading,
    onStatusDuringLoad,
    onUnlisted,
    keepStatus: () => {},
    paintSaved: () => {},
    refreshHarnesses: () => {},
  });
});
afterEach(() => {
  // Ends the subscriptions made with these streams; otherwise they would go on reacting to the
  // events of the next test.
  streams.stop();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const eventFrame = (event: Omit<SessionEvent, "at">) =>
  ({ type: "event", session_id: SESSION, seq: event.seq, event: { at: 0, ...event } }) as Parameters<
    SessionStreams["onEvent"]
  >[0];
/**
 * The text of each piece is its own index, so pieces 0 and 1 together read "01".
 */
const delta = (index: number, message_id = "txt_1") =>
  ({ type: "text_delta", session_id: SESSION, message_id, index, delta: `${index}` }) as const;
const status = (fields: Partial<SessionStatus> = {}) =>
  ({
    session_id: SESSION,
    state: "running",
    last_event_at: 1,
    pending_permission: null,
    ...fields,
  }) as SessionStatus;

it("takes events, text and statuses to the stores in the order of the socket", () => {
  const seen = () => [
    getSessionEvents(SESSION).length,
    getLiveText(SESSION)?.text,
    getSessionStatus(SESSION)?.state,
  ];
  streams.onTextDelta(delta(0));
  streams.onTextDelta(delta(1));
  // Both pieces still wait in their batch.
  expect(seen()).toEqual([0, undefined, undefined]);
  streams.onEvent(eventFrame({ type: "text", seq: 1, payload: { text: "01", message_id: "txt_1" } }));
  // The event flushed the text before it, but now waits in a batch itself, so the store still has
  // no events.
  expect(seen()).toEqual([0, "01", undefined]);
  streams.onTextDelta(delta(0, "txt_2"));
  // The new piece flushes the event, which ends the live text of `txt_1`, while the piece of
  // `txt_2` waits in turn.
  expect(seen()).toEqual([1, undefined, undefined]);
  streams.onSession({ type: "session", status: status() });
  // The status flushes the waiting piece first, then shows without any time passing.
  expect(seen()).toEqual([1, "0", "running"]);
});

it("tells of a session that no list has, unless a load is under way", () => {
  isLoading = true;
  streams.onSession({ type: "session", status: status() });
  // A status during a load goes to the loader alone, even if no list has its session. The second
  // frame, after the load, raises only the other count.
  expect([onUnlisted.mock.calls.length, onStatusDuringLoad.mock.calls.length]).toEqual([0, 1]);
  isLoading = false;
  streams.onSession({ type: "session", status: status() });
  expect([onUnlisted.mock.calls.length, onStatusDuringLoad.mock.calls.length]).toEqual([1, 1]);
});

it("asks for a status only where the Runtime does not send it, and drops an answer that was overtaken", async () => {
  let answer = (_result: object) => {};
  callTool.mockImplementation(
    () =>
      new Promise((resolve) => {
        // Keeps the call open, so that the test decides what comes before its answer.
        answer = resolve;
      }),
  );
  // The empty payload will do, since the type alone decides whether the status is read again.
  const question = eventFrame({ type: "question_resolved", seq: 1, payload: {} } as never);
  streams.onEvent(question);
  await vi.advanceTimersByTimeAsync(0);
  expect(callTool).toHaveBeenCalledOnce();
  // This status arrives while the read is still open, so the older "running" that answers the read
  // must not replace "done".
  streams.onSession({ type: "session", status: status({ state: "done" }) });
  answer({ structuredContent: status({ state: "running" }) });
  await vi.advanceTimersByTimeAsync(0);
  expect(getSessionStatus(SESSION)?.state).toBe("done");

  // From here the follower counts as selective and leaves such statuses to the Runtime, so the
  // same event adds no second call.
  streams.follower.loadAttention([]);
  streams.onEvent(question);
  await vi.advanceTimersByTimeAsync(0);
  expect(callTool).toHaveBeenCalledOnce();
});

it("reads a message that a session sent, although its call came long before", async () => {
  // The message watcher takes its caller from the current Runtime, not from the `tools` option
  // above.
  setCurrentRuntime(tools);
  const message = {
    message_id: MESSAGE,
    group_id: "grp_0192f3a1-7c4e-7abc-8def-000000000001",
    seq: 1,
    at: 0,
  };
  const rest = { from: null, from_harness: null, to: "all", kind: "note", subject: "Hello", body: null };
  callTool.mockImplementation(async ({ name }) =>
    name === "read_message" ? { structuredContent: { ...message, ...rest } } : { isError: true },
  );
  streams.onEvent(
    eventFrame({ type: "tool_call", seq: 1, payload: { call_id: "c", tool: "mivo__post", input: "" } }),
  );
  // Lets the call reach the store in a batch of its own. The result then comes without it, and the
  // watcher has to look the call up in the log.
  await vi.advanceTimersByTimeAsync(300);
  // The output has to contain a message id, because results without "msg_" are passed over.
  const output = JSON.stringify({ message_id: MESSAGE });
  streams.onEvent(
    eventFrame({ type: "tool_result", seq: 2, payload: { call_id: "c", is_error: false, output } }),
  );
  await vi.advanceTimersByTimeAsync(300);
  expect(hasPendingInteraction(MESSAGE)).toBe(true);
});

it("draws thousands of statuses that come at once in few steps, each before what its session says next", async () => {
  const changes = vi.fn();
  const stop = subscribeSessionStatuses(changes);
  const sessions = Array.from({ length: 3000 }, (_, index) => `ses_${index}`);
  for (const session_id of sessions)
    streams.onSession({ type: "session", status: status({ session_id, state: "cancelled" }) });
  streams.onSession({ type: "session", status: status({ state: "done" }) });
  // The page reads by itself that the session goes on.
  applySessionStatus(status({ session_id: "ses_7", state: "running" }));
  await vi.advanceTimersByTimeAsync(100);
  // 3002 statuses were given in all, so listeners are told per batch, not per status.
  expect(changes.mock.calls.length).toBeLessThan(5);
  // "running" was applied to `ses_7` directly, after its "cancelled" had come by the socket, so
  // drawing the batch must not bring the older state back.
  expect(["ses_2999", "ses_7", SESSION].map((id) => getSessionStatus(id)?.state)).toEqual([
    "cancelled",
    "running",
    "done",
  ]);
  stop();

  streams.onSession({ type: "session", status: status({ state: "running" }) });
  streams.onSession({ type: "session", status: status({ state: "done" }) });
  // No time passes after the two statuses. The text flushes them before it is added itself, and
  // the later of the two stands.
  streams.onTextDelta(delta(0));
  expect(getSessionStatus(SESSION)?.state).toBe("done");
});
