import type { Chat } from "@mivo/shared/records/chat";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { SessionMode } from "@mivo/shared/runtime/protocol/enums";
import { getAppApi } from "../../stores/connection";
import { currentRuntime } from "../../stores/current-runtime";
import { getHarnesses, waitForHarnessRetry } from "../../stores/harnesses";
import { findChat, getHardLimits, getSettings } from "../../stores/records";
import { findSession } from "../../stores/sessions";
import { coworkerSessionPaths, type SessionPaths, type SessionScope, sessionKind } from "./workspace";

// What a session is started, resumed or written to with, by its chat, the settings and the Runtime.

export const chatMode = (chat: Pick<Chat, "mode"> | undefined): SessionMode =>
  chat?.mode ?? getSettings().default_mode;

export async function modeAfterAppsReady(
  mode: SessionMode = getSettings().default_mode,
): Promise<SessionMode> {
  await waitForHarnessRetry();
  return mode;
}

const findHarness = (harness: string) => getHarnesses().find(({ id }) => id === harness);

export const harnessAdapter = (harness: string): string | undefined => findHarness(harness)?.adapter;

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

type CoworkerScope = { readonly coworker_id: string; readonly project_id?: string };
type PathOptions = SessionPaths | CoworkerScope | Readonly<Record<string, never>>;

/** Lets the Runtime find the coworker's folder, on a host that knows none. */
function folderlessScope({ kind, coworkerId, projectId }: SessionScope): PathOptions {
  if (kind !== "chat") return {};
  return { coworker_id: coworkerId, ...(projectId !== null && { project_id: projectId }) };
}

/** The folders of a new session; null for a chat whose coworker has none, which must not start. */
export async function startPaths(
  scope: SessionScope,
  client: RuntimeCaller | null = currentRuntime(),
  limits = getHardLimits(),
): Promise<PathOptions | null> {
  const answer = await coworkerSessionPaths(scope, limits, client);
  if (answer.paths) return answer.paths;
  if (answer.why === "unavailable") return folderlessScope(scope);
  return scope.kind === "chat" ? null : {};
}

export async function sessionOwnPaths(sessionId: string): Promise<PathOptions> {
  const scope = sessionKind(sessionId);
  if (scope?.kind !== "chat" && scope?.kind !== "guarded") return {};
  return (await startPaths(scope)) ?? {};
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
