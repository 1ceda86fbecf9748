import type { Chat } from "@mivo/shared/records/chat";
import type { SessionMode } from "@mivo/shared/runtime/protocol/enums";
import { getAppApi } from "../../stores/connection";
import { findHarness } from "../../stores/harnesses";
import { getSettings } from "../../stores/records";

// What a session is started, resumed or written to with, by its chat, the settings and the Runtime.

export const chatMode = (chat: Pick<Chat, "mode"> | undefined): SessionMode =>
  chat?.mode ?? getSettings().default_mode;

/** Those of the AI apps that the person works with. */
export function enabledApps(candidates: readonly string[]): readonly string[] {
  const engines: readonly string[] | null = getSettings().engines;
  return engines ? candidates.filter((id) => engines.includes(id)) : candidates;
}

/** From this level on the Runtime itself decides whether a session gets a browser. */
const LEGACY_BROWSER_API = 136;

function legacyBrowserFlags(): boolean {
  const level = getAppApi();
  return level !== null && level < LEGACY_BROWSER_API;
}

const supportsBrowser = (harness: string): boolean => findHarness(harness)?.supports_browser === true;

export const browserFlag = (requested: boolean, harness: string | null): boolean =>
  requested && legacyBrowserFlags() && (harness === null || supportsBrowser(harness));
