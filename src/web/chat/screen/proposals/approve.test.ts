/*
 * Tests how an approval is driven to its end, how it is picked up after a reload, and which text a
 * refusal gets. The Runtime is played by a callTool that records what it is sent and gives the
 * next scripted reply, so the order of the calls is checked along with the result. Runtime, bridge
 * and cached records are shared by the whole module, hence the reset after each test.
 */
import { callerOver } from "@mivo/shared/runtime/calling/call";
import "../../../i18n/testing";
import type { MivoBridge } from "@mivo/shared/bridge/members";
import type { Chat } from "@mivo/shared/records/chat";
import { DEFAULT_SETTINGS } from "@mivo/shared/records/settings";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { afterEach, expect, it } from "vitest";
import type { ProposalGroup } from "../../../coworkers/open-proposals";
import { setBridgeSource } from "../../../device/bridge";
import { setCurrentRuntime } from "../../../stores/current-runtime";
import { resetAppData } from "../../../stores/lifecycle";
import { putCachedRecord } from "../../../stores/records";
import { approveProposals, continuationRefusalText, followApproval } from "./approve";

afterEach(() => {
  resetAppData();
  setCurrentRuntime(null);
  setBridgeSource(null);
});

const project = (name: string) => ({ kind: "project", proposal_id: name, name }) as const;
const group: ProposalGroup = {
  session_id: "ses",
  turn: 1,
  proposals: [project("garden"), project("house"), project("boat")],
};

it("asks for each folder in turn, and goes on with what the Runtime makes of the answers", async () => {
  // The boat was removed earlier: its id must be missing from what is sent, yet it still counts
  // among the three projects in the questions.
  const onboarding_apply = { boat: { id: "boat", status: "removed" } };
  const value = { session_ids: ["ses"], onboarding_apply } as unknown as Chat;
  putCachedRecord({ table: "chats", id: "chat", value });
  const pickFolder = async () => ({ path: "/garden", fileCount: 0 });
  setBridgeSource({ features: {}, pickFolder } as unknown as MivoBridge);
  const replies = [
    { state: "needs_folder", pending: "garden" },
    { state: "needs_folder", pending: "house" },
    { state: "accepted" },
    { state: "failed", failure: { code: "harness_disabled", harness: "claude" } },
  ];
  const sent: unknown[] = [];
  setCurrentRuntime(
    callerOver({
      // Chat, session and turn are the same in each call, so they are taken out and only the
      // fields that differ are compared.
      async callTool({ arguments: { chat_id: _c, session_id: _s, turn: _t, ...rest } }) {
        sent.push(rest);
        // The push comes first, so the first call sees a length of 1 and gets the reply at index
        // 0.
        return { structuredContent: replies[sent.length - 1] };
      },
    }),
  );
  const asked: unknown[] = [];
  const result = await approveProposals(
    "chat",
    group,
    async ({ name }, index, count) => {
      asked.push([name, index, count]);
      // A yes for the garden leads to the picker and a second approve with its folder; a no for
      // the house must send "back" instead.
      return name === "garden";
    },
    () => {},
    "en",
  );
  const approval = { action: "approve", proposal_ids: ["garden", "house"], locale: "en" };
  expect(asked).toEqual([
    ["garden", 1, 3],
    ["house", 2, 3],
  ]);
  expect(sent).toEqual([
    approval,
    { ...approval, folders: { garden: "/garden" } },
    { action: "back" },
    { action: "wait" },
  ]);
  expect(result).toMatchObject({ key: "chat.continuation.noApp.disabled", values: { engine: "Claude" } });
});

it("shows after a reload what the Runtime is still setting up, and starts nothing anew", async () => {
  const actions: unknown[] = [];
  // The first follow uses up three replies: "back" and one "wait" hear accepted, the next "wait"
  // hears failed, and without details of the failure that gives false. The second hears paused at
  // once, so it gives true and does not call found again.
  const replies = ["accepted", "accepted", "failed", "paused"];
  setCurrentRuntime(
    callerOver({
      async callTool({ arguments: { action } }) {
        actions.push(action);
        return { structuredContent: { state: replies[actions.length - 1] } };
      },
    }),
  );
  let found = 0;
  const follow = () => followApproval("chat", group, () => (found += 1));
  expect(await follow()).toBe(false);
  expect(await follow()).toBe(true);
  expect([actions, found]).toEqual([["back", "wait", "wait", "back"], 1]);
});

it.each<[RuntimeErrorData["code"], Record<string, unknown>, string | undefined]>([
  ["harness_disabled", {}, "errors.command.harness_disabled.body"],
  [
    "no_harness_available",
    { harness: "codex", reason: "not_selected" },
    "chat.continuation.noApp.unselected",
  ],
  ["no_harness_available", { harness: "claude", reason: "not_selected" }, "newChat.noEnabled.body"],
  ["no_harness_available", {}, "newChat.noEnabled.body"],
  ["record_version_conflict", {}, "chat.proposal.outdated"],
  ["forbidden", {}, undefined],
])("says of %s %j what to do", (code, details, key) => {
  // With claude as the only engine in the settings, codex counts as left out and gets its own
  // text, while claude with the same reason falls through to the general one.
  putCachedRecord({ table: "settings", id: "local", value: { ...DEFAULT_SETTINGS, engines: ["claude"] } });
  const told = continuationRefusalText({ code, details });
  expect(told === false ? undefined : told.key).toBe(key);
});
