import { DEFAULT_SETTINGS, type Settings } from "@mivo/shared/records/settings";
import { installHandledReporter } from "@mivo/shared/report/handled";
import type { SessionEvent } from "@mivo/shared/runtime/events";
import type { SessionStatus } from "@mivo/shared/runtime/status";
import type { ReadMessage, SessionListEntry } from "@mivo/shared/runtime/tools";
import { afterEach, expect, it, vi } from "vitest";
import { installDiagnosticText, setInstallDiagnostic } from "../engines/install-diagnostic";
import { cancelFollowedLogin, engineLoginCancelled } from "../engines/login-follow";
import { beginEngineAction, engineAction } from "../engines/operations";
import { beginEngineRemoval, engineRemoval } from "../engines/removals";
import { currentDraft, setDraftText } from "./drafts";
import { notifyRecordGone, onAppDataReset, onRecordGone, resetAppData } from "./lifecycle";
import { applyTextDeltas, getLiveText } from "./live-text";
import { markTableLoaded, subscribeLoadedTables, tablesLoaded } from "./loaded";
import { getDisabledModels, setDisabledModels } from "./models";
import { deliveryDetail, getSendQueue, queueOutgoingMessage, setPermissionDecision } from "./send-queue";
import { appendSessionEvents, getSessionEvents } from "./session-events";
import {
  getHistory,
  getHistorySource,
  historyLoadFailure,
  setHistory,
  setHistoryLoadState,
  setHistorySource,
} from "./session-history";
import { addPendingInteractions, hasPendingInteraction } from "./session-messages";
import { applySessionStatus, getSessionStatus, getSessions, setSessionList } from "./sessions";
import { pendingStop, setPendingStop } from "./stops";

const DONE: SessionEvent = { type: "done", seq: 1, at: 0, payload: { summary: null } };
const HISTORY = { root: "s", segments: [], operations: [], logs: new Map() };

import { getSettings, putCachedRecord } from "./records";

afterEach(() => installHandledReporter(() => {}));

const settings: Settings = { ...DEFAULT_SETTINGS, trusted_roots: ["/garden"] };

/** Every cache of a person's data: how something gets into it, and what it then holds. */
it.each<[cache: string, fill: () => void, read: () => unknown]>([
  ["the loaded collections", () => markTableLoaded("chats"), () => tablesLoaded(["chats"])],
  [
    "the install diagnostics",
    () => setInstallDiagnostic("codex", "npm failed"),
    () => installDiagnosticText(),
  ],
  ["the engines' actions", () => void beginEngineAction("codex", "installing"), () => engineAction("codex")],
  ["the engines' sign-ins", () => cancelFollowedLogin("codex"), () => engineLoginCancelled("codex")],
  [
    "the engines' removals",
    () => void beginEngineRemoval("scope", "codex", new AbortController().signal),
    () => engineRemoval("scope", "codex"),
  ],
  ["the models switched off", () => setDisabledModels("codex", ["small"]), () => getDisabledModels("codex")],
  ["the sessions", () => setSessionList([{ session_id: "s" } as SessionListEntry]), () => getSessions()],
  [
    "the sessions' statuses",
    () => void applySessionStatus({ session_id: "s", state: "running" } as SessionStatus),
    () => getSessionStatus("s"),
  ],
  ["the sessions' events", () => appendSessionEvents("s", [DONE]), () => getSessionEvents("s").length],
  [
    "the text being written",
    () => applyTextDeltas([{ session_id: "s", message_id: "m", index: 0, delta: "Dear" }]),
    () => getLiveText("s"),
  ],
  ["the chats' histories", () => setHistory(HISTORY), () => getHistory("s")],
  [
    "where histories came from",
    () => setHistorySource("s", { source: "network", throughSeq: 1 }),
    () => getHistorySource("s"),
  ],
  ["failed histories", () => setHistoryLoadState("s", "failed", "x"), () => historyLoadFailure("s")],
  [
    "the messages between sessions",
    () => addPendingInteractions([{ message_id: "m" } as ReadMessage]),
    () => hasPendingInteraction("m"),
  ],
  [
    "the stops under way",
    () => setPendingStop("s", { pending: true, observedStopped: false, outcome: Promise.resolve(null) }),
    () => pendingStop("s"),
  ],
  ["the drafts", () => setDraftText("chat:c", "Dear"), () => currentDraft("chat:c")],
  ["the send queues", () => void queueOutgoingMessage("c", "Dear", true, 0), () => getSendQueue("c")],
  [
    "the answers to requests",
    () => setPermissionDecision("s", "r", "deny", { text: "Ask first", echoed: false }),
    () => deliveryDetail("s", "r"),
  ],
  ["the records", () => putCachedRecord({ table: "settings", id: "local", value: settings }), getSettings],
])("empties %s with the rest of the app's data", (_cache, fill, read) => {
  const empty = read();
  fill();
  expect(read()).not.toEqual(empty);
  resetAppData();
  expect(read()).toEqual(empty);
});

it("goes on after a cache that fails, and reports it", () => {
  const fault = new Error("broken cache");
  const report = vi.fn();
  installHandledReporter(report);
  const after = vi.fn();
  const removeBroken = onAppDataReset(() => {
    throw fault;
  });
  const removeAfter = onAppDataReset(after);

  resetAppData();
  expect(after).toHaveBeenCalledOnce();
  expect(report).toHaveBeenCalledWith(fault, { site: "stores.reset" });
  removeBroken();
  removeAfter();
  resetAppData();
  expect(after).toHaveBeenCalledOnce();

  onRecordGone(() => {
    throw fault;
  });
  const gone = vi.fn();
  onRecordGone(gone);
  notifyRecordGone("drafts", "d1");
  expect(gone).toHaveBeenCalledWith("drafts", "d1");
});

it("tells once that a collection was loaded", () => {
  const listener = vi.fn();
  const unsubscribe = subscribeLoadedTables(listener);
  expect(tablesLoaded([])).toBe(true);
  expect(tablesLoaded(["chats", "drafts"])).toBe(false);
  for (const table of ["chats", "drafts", "chats"] as const) markTableLoaded(table);
  expect(tablesLoaded(["chats", "drafts"])).toBe(true);
  expect(listener).toHaveBeenCalledTimes(2);
  unsubscribe();
  resetAppData();
});
