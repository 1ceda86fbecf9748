import type { MivoBridge } from "@mivo/shared/bridge/members";
import type { Chat } from "@mivo/shared/records/chat";
import { callerOver } from "@mivo/shared/runtime/calling/call";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { afterEach, expect, it } from "vitest";
import { setBridgeSource } from "../../device/bridge";
import { setCurrentRuntime } from "../../stores/current-runtime";
import { currentDraft } from "../../stores/drafts";
import { resetAppData } from "../../stores/lifecycle";
import { putCachedRecord } from "../../stores/records";
import { applySessionStatus } from "../../stores/sessions";
import type { MessageDelivery, QueuedMessage } from "../transcript/model/model";
import { heldSendNowKey, sendHeldMessageNow } from "./send-now";

const CHAT = `ses_${newUuidV7()}`;
const held: MessageDelivery = { key: crypto.randomUUID(), state: "held", reason: "waiting_for_turn_end" };

afterEach(() => {
  setCurrentRuntime(null);
  setBridgeSource(null);
  resetAppData();
});

const no = (code: string) => ({ isError: true, structuredContent: { code, message: code } });
const yes = (content: object = {}) => ({ structuredContent: content });
const cancelled = yes({ key: held.key, state: "cancelled" });

it.each([
  ["sends it at once", "", [cancelled, yes()], "sent", ["cancel_send", "steer"], ""],
  ["leaves it where the composer is in use", "Hm", [], "failed", [], ""],
  ["leaves one that has just gone out", "", [no("invalid_state")], "settled", ["cancel_send"], ""],
  ["leaves one that may have arrived", "", [yes({ state: "uncertain" })], "settled", ["cancel_send"], ""],
  [
    "has it wait again",
    "",
    [cancelled, no("harness_error"), yes()],
    "failed",
    ["cancel_send", "steer", "send"],
    "",
  ],
  [
    "gives it back to the person",
    "",
    [cancelled, no("harness_error"), no("harness_error")],
    "failed",
    ["cancel_send", "steer", "send"],
    "Faster",
  ],
] as const)("a message that waits: %s", async (_, written, replies, outcome, calls, back) => {
  setBridgeSource({ features: {} } as unknown as MivoBridge);
  const value = { coworker_id: "ada", project_id: null, active_session_id: CHAT, session_ids: [CHAT] };
  putCachedRecord({ table: "chats", id: CHAT, value: value as unknown as Chat });
  applySessionStatus({ session_id: CHAT, state: "running", last_event_at: null } as SessionStatus);
  const called: string[] = [];
  const left = [...replies];
  setCurrentRuntime(
    callerOver({
      async callTool({ name }) {
        if (name === "prepare_coworker_folder") return yes({ folder: "/ada" });
        if (name === "status") throw new TypeError("Failed to fetch");
        called.push(name);
        return left.shift() ?? yes();
      },
    }),
  );
  const composer = { draftId: "draft", empty: () => written === "", focus: () => {} };
  expect(await sendHeldMessageNow(CHAT, { text: "Faster", delivery: held }, composer)).toBe(outcome);
  expect(called).toEqual(calls);
  expect(currentDraft("draft").text).toBe(back);
});

it.each<[name: string, queued: readonly Partial<QueuedMessage>[], canInterrupt: boolean, offered: boolean]>([
  ["the first that waits", [{ text: "a" }, { text: "b", delivery: held }], true, true],
  ["none where nothing can be interrupted", [{ text: "b", delivery: held }], false, false],
  ["none whose text is not known", [{ text: "", delivery: held }], true, false],
  ["none behind an approval", [{ text: "b", delivery: { ...held, reason: "needs_approval" } }], true, false],
])("offers to send %s now", (_, queued, canInterrupt, offered) => {
  expect(heldSendNowKey(queued as readonly QueuedMessage[], canInterrupt)).toBe(offered ? held.key : null);
});
