/*
 * Checks the banner for a chat's move to another session: when there is none, when the move is
 * under way, and what is offered once it failed. Each case lays a few fields over the idle state
 * and gives the parts of the banner that matter. The context is the same for all, so differences
 * come from the state alone.
 */
import type { Harness, RoutingCandidate } from "@mivo/shared/runtime/protocol/harness";
import { expect, it } from "vitest";
import { testPage } from "../../device/testing";
import { type ChatContinuationState, type ContinuationOperation, IDLE } from "../delivery/continuation/store";
import { continuationBanner } from "./continuation";

testPage();

/**
 * A move under way without a failure, from which the cases change what they need.
 */
const OPERATION = {
  phase: "compacting",
  reason: "manual",
  request_id: "r",
  failure: null,
} as ContinuationOperation;
/**
 * Lists codex and cursor, while the person's choice below holds only codex. That is why the case
 * of an unselected app names Cursor.
 */
const SELECTION = {
  request_id: "r",
  reason: "manual",
  harness: null,
  candidate_harnesses: ["codex", "cursor"],
} as unknown as ChatContinuationState["selection"];
/**
 * Turns app ids and reasons into a refusal in which no candidate is eligible, in the order in
 * which they are written.
 */
const candidates = (reasons: Readonly<Record<string, RoutingCandidate["reason"]>>) => ({
  code: "no_harness_available" as const,
  message: "",
  details: { candidates: Object.entries(reasons).map(([id, reason]) => ({ id, reason, eligible: false })) },
});
/**
 * Sets the phase alone, to "complete" or "cancelled" too, and leaves failure at null. Cases that
 * need a failure code add it themselves.
 */
const failed = (phase: ContinuationOperation["phase"]) => ({ ...OPERATION, phase });
/**
 * Shows only the engine among the values, so "chat.continuation.noApp.missing ChatGPT" proves
 * which app is named. Other values are left out.
 */
const words = (key: string, values?: Readonly<Record<string, unknown>>) =>
  values?.engine === undefined ? key : `${key} ${values.engine}`;

// The third entry is matched in part: fields it does not name are not checked. Null demands that
// there is no banner at all.
it.each<[string, Partial<ChatContinuationState>, object | null]>([
  ["nothing under way", {}, null],
  ["a move that is over", { operation: failed("complete") }, null],
  [
    "a move under way",
    { operation: OPERATION },
    { tone: "neutral", title: "chat.continuation.progress.title", icon: "clock" },
  ],
  [
    "a usage limit that moves it",
    { operation: { ...OPERATION, reason: "quota" } },
    { detail: "chat.continuation.quota.body" },
  ],
  [
    "another try at a failed one",
    { operation: failed("failed"), retrying: true },
    { tone: "neutral", detail: "chat.continuation.progress.body" },
  ],
  [
    "a failed move that was given up",
    { operation: { ...failed("cancelled"), failure: { code: "harness_error" } } as ContinuationOperation },
    null,
  ],
  [
    "a failure",
    { operation: failed("failed") },
    {
      tone: "error",
      detail: "chat.continuation.failed.body",
      action: { track: "chat.continuation.retry" },
      extra: { track: "chat.engineError.chooseModel" },
    },
  ],
  [
    "a folder that has to be chosen again",
    { error: { code: "cwd_not_allowed", message: "" } },
    { detail: "errors.command.cwd_not_allowed.body", extra: { track: "errors.folder.chooseAgain" } },
  ],
  [
    "an app that is missing, and one that the person turned off",
    { error: candidates({ codex: "not_installed", cursor: "disabled" }), selection: SELECTION },
    { detail: "chat.continuation.noApp.missing ChatGPT", extra: { track: "chat.rateLimit.chooseApp" } },
  ],
  [
    "an app that is here, but not connected to Mivo",
    { error: candidates({ claude: "not_installed" }), selection: SELECTION },
    {
      detail: "chat.continuation.noApp.unconnected Claude",
      extra: { track: "newChat.ineligible.openEngines" },
    },
  ],
  [
    "an app that is signed out",
    { error: candidates({ codex: "not_logged_in" }), selection: SELECTION },
    { extra: { track: "engines.signedOut.signIn" } },
  ],
  [
    "an app that turns out to be signed out",
    {
      operation: {
        ...failed("failed"),
        failure: { code: "login_required", details: { harness: "codex" } },
      } as ContinuationOperation,
    },
    { extra: { track: "engines.signedOut.signIn" } },
  ],
  [
    "an app that the person does not work with",
    { refusal: "selection", selection: SELECTION },
    {
      detail: "chat.continuation.noApp.unselected Cursor",
      extra: { track: "newChat.ineligible.openEngines" },
    },
  ],
])("tells of %s", (_case, state, expected) => {
  // Claude is the one app in this list, with a command path although it is not installed. Its
  // not_installed is told as unconnected, while that of codex, which is not listed, is told as
  // missing.
  const harnesses = [{ id: "claude", command_path: "/bin/claude", installed: false } as Harness];
  const context = { agent: "Ana", retry: () => {}, chooseModel: () => {}, choice: ["codex"], harnesses };
  const banner = continuationBanner({ ...IDLE, ...state }, words as never, context);
  if (expected) expect(banner).toMatchObject(expected);
  else expect(banner).toBeNull();
});
