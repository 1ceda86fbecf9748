import { callerOver, type RuntimeConnection } from "@mivo/shared/runtime/calling/call";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { testPage } from "../device/testing";
import { setCurrentRuntime } from "../stores/current-runtime";
import { uuid } from "../stores/sample-session";
import { getSessionEvents } from "../stores/session-events";
import { applySessionStatus, getSessionStatus, resetSessionStores } from "../stores/sessions";
import {
  getFailedHistoryReads,
  keepSessionHistories,
  loadSessionStatusOnce,
  loadThreadSessionHistory,
} from "./session-histories";

const SESSION = `ses_${uuid(1)}`;
const status: SessionStatus = {
  session_id: SESSION,
  state: "failed",
  harness: "claude",
  mode: "auto",
  model: null,
  cwd: "/garden",
  isolation: "none",
  group_id: `grp_${uuid(2)}`,
  parent_session_id: null,
  depth: 0,
  turns: 1,
  started_at: 0,
  last_event_at: 5,
  pending_permission: null,
};
const event = { type: "error", seq: 1, at: 5, payload: { message: "No", code: null } };

/** A Runtime whose answers wait until they are let go. */
function slowRuntime() {
  const asked: string[] = [];
  const held: (() => void)[] = [];
  const callTool: RuntimeConnection["callTool"] = async ({ name, arguments: args }) => {
    const isMore = name === "events" && args.since_seq !== 0;
    if (!isMore) {
      asked.push(name);
      await new Promise<void>((resolve) => held.push(resolve));
    }
    const events = { events: isMore ? [] : [event], next_seq: 1 };
    return { structuredContent: name === "status" ? status : events };
  };
  const client = callerOver({ callTool });
  setCurrentRuntime(client);
  const answerNext = async () => {
    await vi.waitFor(() => expect(held).not.toEqual([]));
    held.shift()?.();
  };
  return { client, asked, answerNext };
}

const NOTHING = { statuses: "", histories: "", failures: "" };
let leave = () => {};

beforeEach(() => {
  testPage();
  resetSessionStores();
});
afterEach(() => {
  leave();
  vi.unstubAllGlobals();
});

it("reads a session once for all who want it, its events after its status", async () => {
  const { client, asked, answerNext } = slowRuntime();
  leave = keepSessionHistories(client, { ...NOTHING, statuses: SESSION });
  const others = [false, true, true].map((withHistory) =>
    loadSessionStatusOnce(client, SESSION, withHistory),
  );
  await Promise.all(others);
  await answerNext();
  await answerNext();
  await vi.waitFor(() => expect(getSessionEvents(SESSION).length).toBe(1));
  await loadSessionStatusOnce(client, SESSION, true);
  expect(asked).toEqual(["status", "events"]);
});

it("keeps the events that it has read, though the session's status came from elsewhere meanwhile", async () => {
  const { client, answerNext } = slowRuntime();
  leave = keepSessionHistories(client, { ...NOTHING, statuses: SESSION, histories: SESSION });
  const newer = { ...status, last_event_at: 6 };
  await answerNext();
  applySessionStatus(newer);
  await answerNext();
  await vi.waitFor(() => expect(getSessionEvents(SESSION).length).toBe(1));
  expect(getSessionStatus(SESSION)).toEqual(newer);
});

it("shows nobody what somebody else had asked for", async () => {
  const { client, answerNext } = slowRuntime();
  const load = loadSessionStatusOnce(client, SESSION, false);
  // The next account's lists are there already.
  slowRuntime();
  leave = keepSessionHistories(null, NOTHING);
  await answerNext();
  await load;
  expect(getSessionStatus(SESSION)).toBeUndefined();
});

it("tells of a failure whose events cannot be read, and reads them again when asked to", async () => {
  const key = `${SESSION}:5`;
  const callTool = vi.fn<RuntimeConnection["callTool"]>().mockResolvedValue({ isError: true, content: [] });
  const client = callerOver({ callTool });
  setCurrentRuntime(client);
  applySessionStatus(status);
  leave = keepSessionHistories(client, NOTHING);
  await loadThreadSessionHistory(client, key);
  expect(getFailedHistoryReads()).toEqual(new Set([key]));
  callTool.mockResolvedValueOnce({ structuredContent: { events: [event], next_seq: 1 } });
  callTool.mockResolvedValueOnce({ structuredContent: { events: [], next_seq: 1 } });
  await loadThreadSessionHistory(client, key);
  expect(getSessionEvents(SESSION).length).toBe(1);
});
