import { DEFAULT_SETTINGS, type Settings } from "@mivo/shared/records/settings";
import { installHandledReporter } from "@mivo/shared/report/handled";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { ReadMessage, SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { attachFiles, uploadsOf } from "../chat/attachments/attach";
import { brainstormFlavour, setSpokenChat } from "../chat/delivery/flavour";
import { hasReadMarkdown, readMarkdownOnce } from "../chat/markdown/read-texts";
import { helperRunsStore, recordHelperRun } from "../coworkers/helper-runs";
import { rememberSessionOwner, sessionOwner } from "../coworkers/session-owner";
import { testPage } from "../device/testing";
import { cancelFollowedLogin, engineLoginCancelled } from "../engines/actions/login-follow";
import { askForOpenCodeKey, openCodeKeyRequest } from "../engines/actions/opencode-sign-in";
import { beginEngineAction, engineAction } from "../engines/actions/operations";
import { missedSignInOf } from "../engines/apps/missed-sign-ins";
import { beginEngineRemoval, engineRemoval } from "../engines/apps/removals";
import { installDiagnosticText, setInstallDiagnostic } from "../report/install-diagnostic";
import { hasCopiedEvents, paintCopiedSessions } from "../sync/copied-sessions";
import { currentDraft, setDraftText } from "./drafts";
import { notifyRecordGone, onAppDataReset, onRecordGone, resetAppData } from "./lifecycle";
import { applyTextDeltas, getLiveText } from "./live-text";
import { markTableLoaded, subscribeLoadedTables, tablesLoaded } from "./loaded";
import { createMessage, findMessage } from "./message";
import { getDisabledModels, setDisabledModels } from "./models";
import { getSettings, putCachedRecord } from "./records";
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
const SIGNED_OUT: SessionEvent = {
  type: "error",
  seq: 2,
  at: 1,
  payload: { message: "Sign in", code: "login_required" },
};
const HISTORY = { root: "s", segments: [], operations: [], logs: new Map() };

beforeEach(() => void testPage());
afterEach(() => {
  installHandledReporter(() => {});
  vi.unstubAllGlobals();
});

const settings: Settings = { ...DEFAULT_SETTINGS, trusted_roots: ["/garden"] };

const helperRun = {
  sessionId: "s",
  workId: "w",
  state: "running",
  work: { coworkerId: "ada", projectId: null, chat: "", chatId: null },
  run: { coworkerId: "ada", projectId: null, source: "", at: "2026-01-01T00:00:00Z", sessionId: "s" },
} as const;

/** Every cache of a person's data by its module: how something gets into it, and what it then holds. */
const CACHES: readonly [module: string, fill: () => unknown, read: () => unknown][] = [
  ["stores/loaded", () => markTableLoaded("chats"), () => tablesLoaded(["chats"])],
  ["stores/records", () => putCachedRecord({ table: "settings", id: "local", value: settings }), getSettings],
  ["stores/drafts", () => setDraftText("chat:c", "Dear"), () => currentDraft("chat:c")],
  ["stores/message", () => createMessage("Dear", { key: "k" }), () => findMessage("k")],
  [
    "stores/send-queue",
    () => queueOutgoingMessage("c", createMessage("Dear"), true),
    () => getSendQueue("c"),
  ],
  [
    "stores/send-queue",
    () => setPermissionDecision("s", "r", "deny", { text: "Ask first", echoed: false }),
    () => deliveryDetail("s", "r"),
  ],
  ["stores/sessions", () => setSessionList([{ session_id: "s" } as SessionListEntry]), () => getSessions()],
  [
    "stores/sessions",
    () => applySessionStatus({ session_id: "s", state: "running" } as SessionStatus),
    () => getSessionStatus("s"),
  ],
  ["stores/session-events", () => appendSessionEvents("s", [DONE]), () => getSessionEvents("s").length],
  ["stores/session-history", () => setHistory(HISTORY), () => getHistory("s")],
  [
    "stores/session-history",
    () => setHistorySource("s", { source: "network", throughSeq: 1 }),
    () => getHistorySource("s"),
  ],
  ["stores/session-history", () => setHistoryLoadState("s", "failed", "x"), () => historyLoadFailure("s")],
  [
    "stores/session-messages",
    () => addPendingInteractions([{ message_id: "m" } as ReadMessage]),
    () => hasPendingInteraction("m"),
  ],
  [
    "stores/live-text",
    () => applyTextDeltas([{ session_id: "s", message_id: "m", index: 0, delta: "Dear" }]),
    () => getLiveText("s"),
  ],
  ["stores/stops", () => setPendingStop("s", new Promise(() => {})), () => pendingStop("s")],
  ["stores/models", () => setDisabledModels("codex", ["small"]), () => getDisabledModels("codex")],
  ["report/install-diagnostic", () => setInstallDiagnostic("codex", "npm failed"), installDiagnosticText],
  ["engines/actions/operations", () => beginEngineAction("codex", "installing"), () => engineAction("codex")],
  ["engines/actions/login-follow", () => cancelFollowedLogin("codex"), () => engineLoginCancelled("codex")],
  ["engines/actions/opencode-sign-in", () => void askForOpenCodeKey(), openCodeKeyRequest],
  ["engines/apps/missed-sign-ins", () => appendSessionEvents("s", [SIGNED_OUT]), () => missedSignInOf("s")],
  [
    "engines/apps/removals",
    () => beginEngineRemoval("scope", "codex", new AbortController().signal),
    () => engineRemoval("scope", "codex"),
  ],
  ["coworkers/folders", () => rememberSessionOwner("s", "ada", null), () => sessionOwner("s")],
  ["coworkers/helper-runs", () => recordHelperRun(helperRun), () => helperRunsStore.getSnapshot()],
  [
    "chat/attachments/attach",
    () => attachFiles("chat:c", [new File(["Dear"], "letter.txt")]),
    () => uploadsOf("chat:c").getSnapshot(),
  ],
  ["chat/delivery/flavour", () => setSpokenChat("c", true), () => brainstormFlavour("c")?.kind],
  ["chat/markdown/read-texts", () => readMarkdownOnce("Dear"), () => hasReadMarkdown("Dear")],
  ["sync/copied-sessions", () => paintCopiedSessions(["s"], () => true), () => hasCopiedEvents("s")],
];

it.each(CACHES)("empties %s with the rest of the app's data", async (_module, fill, read) => {
  const empty = read();
  await fill();
  expect(read()).not.toEqual(empty);
  resetAppData();
  expect(read()).toEqual(empty);
});

it("brings no file into a chat that is gone", () => {
  const [gone, left] = ["gone", "left"].map((id) => uploadsOf(`chat:${id}`));
  for (const id of ["gone", "left"]) attachFiles(`chat:${id}`, [new File(["Dear"], "letter.txt")]);
  notifyRecordGone("chats", "gone");
  expect([gone?.getSnapshot().length, left?.getSnapshot().length]).toEqual([0, 1]);
  resetAppData();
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
