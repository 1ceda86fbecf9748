import type { ToolKind } from "@agentclientprotocol/sdk";
import type { EngineId } from "@mivo/shared/records/product-fields";
import type { Capability, SessionMode } from "@mivo/shared/runtime/protocol/enums";
import type { Steering } from "@mivo/shared/runtime/protocol/tools";

/** All that tells one AI app from another. Everything else is the same protocol. */
export interface AiApp {
  /** The command that people install and sign in with. */
  readonly command: string;
  /** The command that speaks the Agent Client Protocol, with its arguments. */
  readonly speaks: readonly [string, ...string[]];
  /** Arguments of `command` that end with code 0 while someone is signed in; null: it works without. */
  readonly signedIn: readonly string[] | null;
  /** The app's own names for a way of working, the preferred one first. */
  readonly modes: Readonly<Record<SessionMode, readonly string[]>>;
  /** Whether a message can reach the app during a turn; if not, it waits for the turn's end. */
  readonly steering: Steering;
  readonly capabilities: readonly Capability[];
  /** What the app calls its tools, where its reports name only their kind. */
  readonly tools: Readonly<Partial<Record<ToolKind, string>>>;
}

/** Says in a sentence what keeps an app from being started. */
export const absenceOf = ({ command, speaks: [speaker] }: AiApp): string =>
  speaker === command
    ? `${command} is not installed`
    : `The command ${speaker}, through which Mivo talks to ${command}, is missing`;

const CODING: readonly Capability[] = ["code", "shell", "mcp_client", "vision"];

export const AI_APPS: Readonly<Record<EngineId, AiApp>> = {
  claude: {
    command: "claude",
    speaks: ["claude-agent-acp"],
    signedIn: ["auth", "status"],
    modes: { auto: ["auto", "acceptEdits", "default"], yolo: ["bypassPermissions"] },
    steering: "interrupt_resume",
    capabilities: [...CODING, "long_context"],
    tools: { read: "Read", edit: "Edit", execute: "Bash", search: "Grep", fetch: "WebFetch" },
  },
  codex: {
    command: "codex",
    speaks: ["codex-acp"],
    signedIn: ["login", "status"],
    modes: { auto: ["auto"], yolo: ["full-access"] },
    steering: "interrupt_resume",
    capabilities: CODING,
    tools: { execute: "shell", edit: "apply_patch" },
  },
  copilot: {
    command: "copilot",
    speaks: ["copilot", "--acp"],
    signedIn: ["status"],
    modes: { auto: ["agent"], yolo: ["autopilot"] },
    steering: "interrupt_resume",
    capabilities: CODING,
    tools: {},
  },
  cursor: {
    command: "cursor-agent",
    speaks: ["cursor-agent", "acp"],
    signedIn: ["status"],
    modes: { auto: ["agent"], yolo: ["autopilot", "agent"] },
    steering: "interrupt_resume",
    capabilities: CODING,
    tools: {},
  },
  opencode: {
    command: "opencode",
    speaks: ["opencode", "acp"],
    signedIn: null,
    modes: { auto: ["build"], yolo: ["build"] },
    steering: "interrupt_resume",
    capabilities: CODING,
    tools: {},
  },
  antigravity: {
    command: "antigravity",
    speaks: ["antigravity", "--acp"],
    signedIn: ["status"],
    modes: { auto: ["auto_edit", "acceptEdits", "default"], yolo: ["yolo", "bypassPermissions"] },
    steering: "interrupt_resume",
    capabilities: [...CODING, "long_context"],
    tools: {},
  },
  vibe: {
    command: "vibe",
    speaks: ["vibe-acp"],
    signedIn: ["status"],
    modes: { auto: ["accept-edits", "acceptEdits", "default"], yolo: ["auto-approve", "bypassPermissions"] },
    steering: "interrupt_resume",
    capabilities: CODING,
    tools: {},
  },
};
