import type { MivoBridge } from "@mivo/shared/bridge/members";
import type { CriticalTrace } from "@mivo/shared/report/telemetry";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { beforeEach, expect, it } from "vitest";
import { setBridgeSource } from "../device/bridge";
import { endReplyTraces, followReplies, startReplyTrace } from "../report/reply-traces";
import { resetAppData } from "../stores/lifecycle";
import { applyTextDeltas } from "../stores/live-text";
import { appendSessionEvents } from "../stores/session-events";
import { forgetSessionsEverywhere, resetSessionStores } from "../stores/sessions";
import { beginStartupTrace, startStartupSpan } from "./traces";

let sent: CriticalTrace[] = [];
const telemetry = async (request: unknown) => {
  sent.push(request as CriticalTrace);
  return { ok: true };
};
setBridgeSource({ telemetry } as unknown as MivoBridge);
followReplies();
beforeEach(() => {
  resetAppData();
  sent = [];
});

const event = (seq: number, type: string, payload: object = {}) =>
  ({ seq, type, at: "2026-03-01T12:00:00Z", payload }) as unknown as SessionEvent;
const taken = (key: string) => event(1, "user_message", { key });
const stages = () => sent.map(({ stage }) => stage);

it.each<[what: string, events: readonly SessionEvent[], end: readonly string[]]>([
  ["the first word after the message was taken up", [taken("k"), event(2, "text")], ["success"]],
  ["words for somebody else", [event(1, "text"), event(2, "done")], []],
  ["an end without a word", [taken("k"), event(2, "done")], ["cancelled"]],
  ["an error before it was taken up", [event(1, "error")], ["error"]],
  ["an interruption", [event(1, "interrupted")], ["cancelled"]],
])("measures a reply until %s", (_what, events, end) => {
  startReplyTrace("s", "k");
  endReplyTraces("s", events);
  expect(stages()).toEqual(["start", ...end]);
});

it("follows what the sessions do", () => {
  startReplyTrace("written", "k");
  appendSessionEvents("written", [taken("k")]);
  applyTextDeltas([{ session_id: "written", message_id: "m", index: 0, delta: "Good" }]);
  expect(stages()).toEqual(["start", "success"]);
  startReplyTrace("gone");
  forgetSessionsEverywhere(["gone"]);
  expect(stages().slice(2)).toEqual(["start", "cancelled"]);
  for (let message = 0; message < 17; message++) startReplyTrace("many", String(message));
  expect(stages().filter((stage) => stage === "cancelled")).toHaveLength(2);
  resetSessionStores();
  expect(stages().filter((stage) => stage === "cancelled")).toHaveLength(2);
  resetAppData();
  expect(stages().filter((stage) => stage === "cancelled")).toHaveLength(18);
});

it("measures no more of the start than a trace holds, and counts only what it measures", () => {
  expect(startStartupSpan("account")).toBeNull();
  beginStartupTrace();
  beginStartupTrace();
  expect(sent).toMatchObject([{ path: "web.startup", stage: "start", startup: { spans: [] } }]);
  const spans = Array.from({ length: 65 }, () => startStartupSpan("sync_page"));
  expect(spans.map(Boolean).lastIndexOf(true)).toBe(63);
  let counted = 0;
  const count = () => ({ row_count: ++counted });
  spans[0]?.("ok", count);
  spans[0]?.("error", count);
  expect(counted).toBe(1);
});
