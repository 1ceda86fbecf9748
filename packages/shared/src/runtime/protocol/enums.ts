import { z } from "zod";

/** An optional text of a closed set. One that a newer Runtime added reads as absent and refuses nothing. */
export function knownTextOrAbsent<const Known extends string>(known: readonly Known[]) {
  return z
    .string()
    .transform((text) => known.find((value) => value === text))
    .optional();
}

/** "yolo" acts without asking the person first. */
export const SessionModeSchema = z.enum(["auto", "yolo"]);
export type SessionMode = z.infer<typeof SessionModeSchema>;

const RETIRED_MODES: ReadonlySet<unknown> = new Set(["ask", "auto_edit", "recommended"]);

/** A mode as stored records hold it; the modes of earlier versions read as "auto". */
export const StoredSessionModeSchema = z.preprocess(
  (mode) => (RETIRED_MODES.has(mode) ? "auto" : mode),
  SessionModeSchema,
);

/** What an AI app or a model declares it can do. */
export const CapabilitySchema = z.enum([
  "code",
  "shell",
  "browser",
  "computer_use",
  "mcp_client",
  "long_context",
  "vision",
  "image_gen",
]);
export type Capability = z.infer<typeof CapabilitySchema>;

export const SessionStateSchema = z.enum([
  "running",
  "done",
  "stalled",
  "failed",
  "cancelled",
  "dead",
  "detached",
]);
export type SessionState = z.infer<typeof SessionStateSchema>;

/** The states of a session that can still take a message. */
export const OPEN_STATES = ["running", "done", "stalled"] as const satisfies readonly SessionState[];
type OpenSessionState = (typeof OPEN_STATES)[number];

export function isOpenSessionState(state: SessionState): state is OpenSessionState {
  return (OPEN_STATES as readonly SessionState[]).includes(state);
}

/** Said by a permission request whose action concerns a whole folder. */
export const FolderConfirmationSchema = z.object({
  action: z.enum(["delete", "move", "rename"]),
  folder: z.string().min(1),
});
export type FolderConfirmation = z.infer<typeof FolderConfirmationSchema>;

export const ChromeBrowserDeviceIdSchema = z.string().regex(/^[A-Za-z0-9-]{1,64}$/);

/** The Chrome browsers that the Claude in Chrome extension can reach. */
export const ChromeBrowsersSchema = z.array(
  z.object({ device_id: ChromeBrowserDeviceIdSchema, on_this_computer: z.boolean() }),
);

/** The two tools whose results list those browsers. */
export const LIST_CONNECTED_BROWSERS_TOOL = "mcp__claude-in-chrome__list_connected_browsers";
export const SWITCH_BROWSER_TOOL = "mcp__claude-in-chrome__switch_browser";

/** Why the GitHub Copilot account found could not be proven to be the one the person signed in with. */
export const CopilotIdentityCheckSchema = z.discriminatedUnion("check", [
  z.strictObject({
    check: z.enum([
      "store_missing",
      "store_unreadable",
      "active_user_missing",
      "active_user_unsupported",
      "token_mismatch",
      "github_request_failed",
      "github_response_invalid",
    ]),
  }),
  z.strictObject({ check: z.literal("github_http_error"), http_status: z.int().min(100).max(599) }),
]);
export type CopilotIdentityCheck = z.infer<typeof CopilotIdentityCheckSchema>;

/** The reason given when an organisation's GitHub Copilot policy blocks MCP servers. */
export const COPILOT_MCP_POLICY_BLOCKED = "copilot_mcp_policy_blocked";

/** Why the Runtime refuses to resume the session of a chat. */
export const ResumeRefusalReasonSchema = z.enum([
  "app_account_mismatch",
  "app_lineage_invalid",
  "app_ownership_ambiguous",
  "app_ownership_unavailable",
  "scratch_ownership_unavailable",
  "scratch_workspace",
]);
export type ResumeRefusalReason = z.infer<typeof ResumeRefusalReasonSchema>;

/** The stages of one record read inside the Runtime that a report may name. */
export const MCP_READ_RUNTIME_STAGES = ["runtime_ingress", "handler", "http_delivery"] as const;

/** The longest duration that any timing of a call may hold: one hour. */
export const MCP_TIMING_CAP_MS = 3_600_000;

/** Whole milliseconds within 0 and `MCP_TIMING_CAP_MS`. */
export function clampTimingMs(ms: number): number {
  return Math.min(Math.max(Math.round(ms), 0), MCP_TIMING_CAP_MS);
}
