/*
 * Checks the banner that a failed command gives, each case as one line made of the title, the
 * detail, the button labels and a few marks. The text function hands back its key, so a row names
 * message keys and not English words. The rows share one cached chat with its project, while the
 * device's features are set anew for each row before its banner is built.
 */
import type { MivoBridge } from "@mivo/shared/bridge/members";
import type { Chat } from "@mivo/shared/records/chat";
import type { Project } from "@mivo/shared/records/project";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { afterAll, beforeAll, expect, it } from "vitest";
import { setBridgeSource } from "../../device/bridge";
import { resetAppData } from "../../stores/lifecycle";
import { putCachedRecord } from "../../stores/records";
import { type CommandPhase, commandErrorBanner } from "./command-error";

const CHAT = "ses_chat";
/**
 * The details key is left out when none are given, not set to undefined.
 */
const refusal = (
  code: RuntimeErrorData["code"],
  details?: RuntimeErrorData["details"],
): RuntimeErrorData => ({ code, message: "", ...(details && { details }) });
/**
 * Takes pairs of app id and reason and makes the list of candidates that a refusal carries, none
 * of them eligible.
 */
const candidates = (...reasons: readonly (readonly [id: string, reason: string])[]) => ({
  candidates: reasons.map(([id, reason]) => ({ id, reason, eligible: false })),
});

// The button for a new chat after an account mismatch appears only where the chat is found by its
// session, so the record has to be cached first. The casts let it hold just the fields these cases
// need.
beforeAll(() => {
  const chat = { coworker_id: "ada", project_id: "plans", session_ids: [CHAT], active_session_id: CHAT };
  putCachedRecord({ table: "chats", id: CHAT, value: chat as unknown as Chat });
  putCachedRecord({ table: "projects", id: "plans", value: { name: "Plans" } as Project });
});
// Cached records and the bridge outlast a single case, so both are cleared once after the last
// one.
afterAll(() => {
  resetAppData();
  setBridgeSource(null);
});

/** What a person reads, and the buttons that they are offered. */
function shown(error: RuntimeErrorData, phase: CommandPhase = "continue", desktop = true) {
  // Both features go together: false as the third argument is a device without a folder picker,
  // where the cwd_not_allowed row loses its detail and its button.
  const features = { nativePicker: desktop, trust: desktop };
  setBridgeSource({ features } as unknown as MivoBridge);
  const banner = commandErrorBanner((key) => key, error, { agent: "Ada", phase, sessionId: CHAT });
  // An absent detail still keeps its place between the bars, as in "cwd_not_allowed.title |  |
  // report". An absent button leaves no gap, since flatMap drops it.
  const { title, detail = "", action, extra, retryable, report } = banner;
  const buttons = [action, extra].flatMap((button) => button?.label ?? []);
  const marks = [...(retryable === false ? ["final"] : []), ...(report ? ["report"] : [])];
  // Cuts the common prefix, so "errors.command.forbidden.title" reads "forbidden.title", while
  // "errors.folder.chooseAgain" stays whole.
  return [title, detail, ...buttons, ...marks].join(" | ").replaceAll("errors.command.", "");
}

// Each row has the expected line, which is also the name of the test, and then the arguments of
// shown. Where the phase and the device are left out, they are "continue" and desktop.
it.each<[string, Parameters<typeof shown>]>([
  ["harness_error.title | harness_error.body | report", [refusal("harness_error")]],
  ["harness_error.start.title | harness_error.start.body | report", [refusal("harness_error"), "start"]],
  [
    "harness_error.start.title | harness_error.start.managedMcpPolicy.body | final | report",
    [refusal("harness_error", { reason: "managed_mcp_policy" }), "start"],
  ],
  ["unknown.title | unknown.body | report", [refusal("out_of_resources")]],
  [
    "errors.outOfResources.disk.title | errors.outOfResources.disk.body | report",
    [refusal("out_of_resources", { resource: "disk" })],
  ],
  ["forbidden.title | forbidden.body", [refusal("forbidden", { reason: "app_ownership_unavailable" })]],
  ["forbidden.title | forbidden.body | report", [refusal("forbidden", { reason: "scratch_workspace" })]],
  ["chat.steering.uncertain | ", [refusal("delivery_uncertain")]],
  [
    "cwd_not_allowed.title | cwd_not_allowed.body | errors.folder.chooseAgain | report",
    [refusal("cwd_not_allowed")],
  ],
  ["cwd_not_allowed.title |  | report", [refusal("cwd_not_allowed"), "continue", false]],
  [
    "folderMissing.title | folderMissing.body | errors.folder.chooseAgain | report",
    [refusal("invalid_params", { reason: "cwd_missing" })],
  ],
  [
    "folderMissing.title | folderMissing.webBody | report",
    [refusal("invalid_params", { reason: "cwd_missing" }), "continue", false],
  ],
  [
    "claude_update_required.title | claude_update_required.body | composer.imageRecovery.update | final",
    [refusal("harness_feature_unavailable", { reason: "claude_update_required" })],
  ],
  [
    "engines.detail.copilotPolicy |  | chat.rateLimit.chooseApp | final",
    [refusal("harness_error", { reason: "copilot_mcp_policy_blocked" })],
  ],
  [
    "chat.engineError.claudeAccountMismatch |  | newChat.title | final",
    [refusal("harness_error", { reason: "claude_account_mismatch" })],
  ],
  [
    "engines.models.modelsDisabled |  | newChat.ineligible.openEngines",
    [refusal("no_harness_available", { harness: "claude", reason: "models_disabled" })],
  ],
  [
    "newChat.noEnabled.title | engines.signedOut.title engines.signedOut.body | newChat.ineligible.openEngines | report",
    [
      refusal("no_harness_available", candidates(["claude", "disabled"], ["codex", "not_logged_in"])),
      "start",
    ],
  ],
  [
    "newChat.noEnabled.title | chat.continuation.noApp.disabled chat.continuation.noApp.disabled | newChat.ineligible.openEngines | report",
    [refusal("no_harness_available", candidates(["claude", "disabled"], ["codex", "disabled"])), "start"],
  ],
])("says %s", (expected, given) => {
  expect(shown(...given)).toBe(expected);
});
