import { callerOver, type RuntimeConnection } from "@mivo/shared/runtime/calling/call";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { testPage } from "../device/testing";
import { resetAppData } from "../stores/lifecycle";
import { putCachedRecord } from "../stores/records";
import { appendSessionEvents } from "../stores/session-events";
import { getHistoryLoadState, historyLoadFailure } from "../stores/session-history";
import { replayChatHistory } from "./history-replay";

const CHAT = "ses_0192f3a1-7c4e-7abc-8def-000000000001";
const LATER = "ses_0192f3a1-7c4e-7abc-8def-000000000002";

const callTool = vi.fn<RuntimeConnection["callTool"]>();
const tools = callerOver({ callTool });

beforeEach(() => {
  testPage({ hash: `#/chat/${CHAT}` });
  callTool.mockReset();
});
afterEach(() => {
  resetAppData();
  vi.unstubAllGlobals();
});

function keepChat(...session_ids: string[]) {
  const value = { session_ids, active_session_id: session_ids.at(-1), pending_continuation: null };
  putCachedRecord({ table: "chats", id: CHAT, value } as never);
}

const segment = {
  kind: "segment",
  session_id: CHAT,
  through_seq: 9,
  opener_seq: null,
  complete_from_start: true,
};
const history = { structuredContent: { root_session_id: CHAT, entries: [segment], next_cursor: null } };
const callsOf = (tool: string) => callTool.mock.calls.filter(([{ name }]) => name === tool).length;
const replay = (watch: (id: string) => void = () => {}, notification?: string) =>
  replayChatHistory(
    tools,
    LATER,
    () => true,
    watch,
    async () => {},
    notification,
  );

it("reads the history of a chat that moved, once for all who ask and once more for what changed meanwhile", async () => {
  keepChat(CHAT, LATER);
  callTool.mockResolvedValue(history);
  const watch = vi.fn();
  await Promise.all([replay(watch), replay()]);
  expect([callsOf("continuation_history"), watch.mock.calls]).toEqual([1, [[CHAT]]]);
  await Promise.all([replay(), replay(undefined, "ses:4"), replay(undefined, "ses:5")]);
  expect(callsOf("continuation_history")).toBe(3);
});

it("leaves a chat of one session to the event socket", async () => {
  keepChat(LATER);
  await replay();
  expect(callTool).not.toHaveBeenCalled();
});

it("tells a link to a message that is gone from one to a message that is there", async () => {
  keepChat(CHAT);
  window.location.hash = `#/chat/${CHAT}/at/7`;
  const message = { kind: "message", session_id: CHAT, seq: 7, source: window.location.hash, text: "Hello" };
  const open = async (entries: readonly unknown[]) => {
    callTool.mockImplementation(async ({ name }) =>
      name === "chat_read" ? { structuredContent: { entries, next_cursor: null } } : history,
    );
    await replayChatHistory(
      tools,
      CHAT,
      () => true,
      () => {},
      async () => {},
    );
    return [getHistoryLoadState(CHAT), historyLoadFailure(CHAT)];
  };
  expect(await open([{ ...message, seq: 8 }])).toEqual(["failed", "continuation_history.session_not_found"]);
  expect(callsOf("continuation_history")).toBe(0);
  expect(await open([message])).toEqual([undefined, undefined]);
  // A message that the page holds already needs no looking up.
  appendSessionEvents(CHAT, [{ type: "done", seq: 7, at: 0, payload: { summary: null } }]);
  expect(await open([])).toEqual([undefined, undefined]);
});
