import type { EngineId } from "@mivo/shared/records/product-fields";

export interface AiApp {
  readonly name: string;
  readonly experimental?: true;
  /** Where the guide to the AI apps tells how to sign in. */
  readonly signInGuide?: string;
}

/** The AI apps as a person knows them. */
export const AI_APP_CATALOG: Readonly<Record<EngineId, AiApp>> = {
  claude: { name: "Claude" },
  codex: { name: "ChatGPT" },
  copilot: { name: "GitHub Copilot" },
  cursor: { name: "Cursor" },
  opencode: { name: "OpenCode", signInGuide: "opencode" },
  antigravity: { name: "Gemini" },
  vibe: { name: "Mistral Vibe", experimental: true, signInGuide: "mistral-vibe" },
};

function isAiApp(id: string): id is EngineId {
  return Object.hasOwn(AI_APP_CATALOG, id);
}

/** The name of an AI app; any other text stays as it is. */
export function aiAppName(id: string): string {
  return isAiApp(id) ? AI_APP_CATALOG[id].name : id;
}
