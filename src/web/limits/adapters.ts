import { findHarness } from "../stores/harnesses";

/** The AI apps that ask the Runtime before their steps. */
const HELD_TO_LIMITS: ReadonlySet<string> = new Set([
  "claude",
  "codex",
  "copilot",
  "cursor",
  "opencode",
  "acp",
  "antigravity",
  "vibe",
]);

/** Which program speaks for the AI app; one that the person added speaks through another's. */
export const limitAdapter = (engine: string): string => findHarness(engine)?.adapter ?? engine;

export const runtimePolicyAdapter = (engine: string): boolean => HELD_TO_LIMITS.has(limitAdapter(engine));
