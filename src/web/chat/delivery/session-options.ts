import type { OwnPaths } from "@mivo/shared/coworkers/own-files";
import type { Chat } from "@mivo/shared/records/chat";
import type { SessionMode } from "@mivo/shared/runtime/protocol/enums";
import { getAppApi } from "../../stores/connection";
import { findHarness, getHarnesses } from "../../stores/harnesses";
import { findChat, getSettings } from "../../stores/records";
import { findSession } from "../../stores/sessions";
import { coworkerSessionPaths, sessionKind } from "./workspace";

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

export function legacyBrowserFlags(): boolean {
  const level = getAppApi();
  return level !== null && level < LEGACY_BROWSER_API;
}

export const supportsBrowser = (harness: string): boolean => findHarness(harness)?.supports_browser === true;

export const browserFlag = (requested: boolean, harness: string | null): boolean =>
  requested && legacyBrowserFlags() && (harness === null || supportsBrowser(harness));

/** Asks for a browser where every AI app that may get the work has one. */
export function browserOption(harness: string | null): { readonly browser?: true } {
  if (!legacyBrowserFlags()) return {};
  const eligible = () =>
    getHarnesses()
      .filter((app) => app.routing_reason === "eligible")
      .map(({ id }) => id);
  const candidates = harness === null ? enabledApps(eligible()) : [harness];
  return candidates.length > 0 && candidates.every(supportsBrowser) ? { browser: true } : {};
}

interface ModeDelta {
  readonly mode?: SessionMode;
}

/** The chat's mode, where its session runs in another. */
export function sessionModeDelta(sessionId: string): ModeDelta {
  const session = findSession(sessionId);
  const mode = chatMode(findChat(sessionId)?.value);
  return session && session.mode !== mode ? { mode } : {};
}

/** A session keeps its mode while it works. */
export const doneSessionModeDelta = (sessionId: string): ModeDelta =>
  findSession(sessionId)?.state === "done" ? sessionModeDelta(sessionId) : {};

type PathOptions =
  OwnPaths | { readonly coworker_id: string; readonly project_id?: string } | Readonly<Record<string, never>>;

/** The folders of a session that goes on; on a host that knows none, the Runtime finds them itself. */
export async function sessionOwnPaths(sessionId: string): Promise<PathOptions> {
  const scope = sessionKind(sessionId);
  if (scope?.kind !== "chat" && scope?.kind !== "guarded") return {};
  const answer = await coworkerSessionPaths(scope);
  if (answer.paths) return answer.paths;
  if (answer.why !== "unavailable" || scope.kind !== "chat") return {};
  return {
    coworker_id: scope.coworkerId,
    ...(scope.projectId !== null && { project_id: scope.projectId }),
  };
}

/** What `resume` is called with beside the session. */
export async function resumeOptions(sessionId: string) {
  const session = findSession(sessionId);
  return {
    ...sessionModeDelta(sessionId),
    ...(await sessionOwnPaths(sessionId)),
    ...(session && browserOption(session.harness)),
  };
}
