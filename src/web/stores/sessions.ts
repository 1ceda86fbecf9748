import { clearRelayWaits } from "@mivo/shared/runtime/calling/relay-wait";
import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import type { SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { createExternalStore, type ReadableStore } from "@mivo/shared/stores/external-store";
import { createSignal } from "@mivo/shared/stores/signal";
import { sameElements, structurallyEqual } from "@mivo/shared/values/equality";
import { useStore } from "../hooks/use-store";
import { forgetConnectionFailure } from "./connection";
import { setCurrentRuntime } from "./current-runtime";
import { resetHarnesses } from "./harnesses";
import { createKeyedStore, useKeyedStore, useKeyedValues } from "./keyed-store";
import { onAppDataReset } from "./lifecycle";
import { forgetLiveText, resetLiveText } from "./live-text";
import { memoizeByObject } from "./memo";
import { resetModels } from "./models";
import { forgetSessionEvents, resetSessionEvents } from "./session-events";
import { clearHistorySources, forgetHistories, resetSessionHistories } from "./session-history";
import { forgetSessionMessages, resetPendingInteractions } from "./session-messages";

export interface SessionList {
  readonly sessions: readonly SessionListEntry[];
  /** Why the last listing was refused. */
  readonly error: RuntimeErrorData | null;
}

const NO_SESSIONS: SessionList = { sessions: [], error: null };

/** Whether the sessions have been listed, be there any or none. */
export const wereSessionsListed = ({ sessions }: SessionList): boolean => sessions !== NO_SESSIONS.sessions;

const statuses = createKeyedStore<SessionStatus>();
export const sessionListStore = createExternalStore(NO_SESSIONS);
const sessionsGone = createSignal<[sessionIds: readonly string[]]>();

onAppDataReset(resetSessions);

function resetSessions() {
  sessionListStore.set(NO_SESSIONS);
  statuses.clear();
}

// Statuses

/** Takes a session's newest status. */
export const applySessionStatus = (status: SessionStatus): void => applySessionStatuses([status]);

/** Takes the newest statuses of any number of sessions, as one change. */
export function applySessionStatuses(newest: readonly SessionStatus[]): void {
  const changed = new Map<string, SessionStatus>();
  for (const status of newest) {
    const id = status.session_id;
    const known = statuses.get(id);
    const routing = status.routing ?? known?.routing;
    const next = routing ? { ...status, routing } : status;
    if (!structurallyEqual(next, known)) changed.set(id, next);
  }
  statuses.setAll(changed);

  const entries = new Map<string, SessionListEntry>();
  for (const status of newest) {
    const listed = findSession(status.session_id);
    const entry = listed && listedWithStatus(listed, status);
    if (entry && !structurallyEqual(entry, listed)) entries.set(entry.session_id, entry);
  }
  if (entries.size === 0) return;
  const { sessions, error } = getSessionList();
  sessionListStore.set({ sessions: sessions.map((entry) => entries.get(entry.session_id) ?? entry), error });
}

/** The session's entry in the list, with what a newer status says. */
export function listedWithStatus(listed: SessionListEntry, status: SessionStatus): SessionListEntry {
  const { state, mode, model, harness, cwd, group_id, parent_session_id } = status;
  return { ...listed, state, mode, model, harness, cwd, group_id, parent_session_id };
}

/** Every session's status. */
export const sessionStatusStore: ReadableStore<ReadonlyMap<string, SessionStatus>> = statuses;
export const getSessionStatus = statuses.get;
export const getSessionStatuses = statuses.getSnapshot;
export const subscribeSessionStatuses = statuses.subscribe;
export const subscribeSessionStatus = statuses.subscribeTo;

/** One session's status; null reads nothing. */
export function useSessionStatus(sessionId: string | null): SessionStatus | undefined {
  return useKeyedStore(statuses, sessionId);
}

/** The statuses of several sessions, in their order. */
export function useStatusesOf(sessionIds: readonly string[]): readonly (SessionStatus | undefined)[] {
  return useKeyedValues(statuses, sessionIds);
}

// The list

/** Takes a full listing. Entries that say what they said before stay the same objects. */
export function setSessionList(entries: readonly SessionListEntry[]): void {
  const { sessions, error } = getSessionList();
  const known = new Map(sessions.map((entry) => [entry.session_id, entry]));
  const next = entries.map((entry) => {
    const earlier = known.get(entry.session_id);
    return earlier && structurallyEqual(earlier, entry) ? earlier : entry;
  });
  const isFirst = sessions === NO_SESSIONS.sessions;
  if (error || isFirst || !sameElements(next, sessions))
    sessionListStore.set({ sessions: next, error: null });
}

/** Takes those that are not listed yet, which began after all others. */
export function addToSessionList(newest: readonly SessionListEntry[]): void {
  const added = newest.filter(({ session_id }) => !findSession(session_id));
  if (added.length === 0) return;
  const { sessions, error } = getSessionList();
  sessionListStore.set({ sessions: [...added, ...sessions], error });
}

/** Keeps the sessions listed before. */
export function setSessionListError(error: RuntimeErrorData | null): void {
  sessionListStore.set({ ...getSessionList(), error });
}

export const getSessionList = sessionListStore.getSnapshot;
export const subscribeSessionList = sessionListStore.subscribe;
export const getSessions = (): readonly SessionListEntry[] => getSessionList().sessions;

const byId = memoizeByObject(
  (sessions: readonly SessionListEntry[]) => new Map(sessions.map((entry) => [entry.session_id, entry])),
);

export const findSession = (id: string): SessionListEntry | undefined => byId(getSessions()).get(id);

/** Where the session stands, by whichever word of the Runtime is the latest. */
export const sessionState = (id: string): SessionState | undefined =>
  getSessionStatus(id)?.state ?? findSession(id)?.state;

export function useSessionList(): SessionList {
  return useStore(sessionListStore);
}

// All stores of sessions

/** Hears of the sessions that are to be forgotten, while the stores still know them. */
export const onSessionsGone = sessionsGone.subscribe;

/** Forgets sessions that the Runtime no longer has. */
export function forgetSessionsEverywhere(sessionIds: readonly string[]): void {
  if (sessionIds.length === 0) return;
  sessionsGone.emit(sessionIds);
  clearHistorySources(sessionIds);
  // The messages are found through the events.
  forgetSessionMessages(sessionIds);
  forgetSessionEvents(sessionIds);
  forgetHistories(sessionIds);
  forgetLiveText(sessionIds);
  statuses.setAll(sessionIds.map((id) => [id, undefined] as const));
  const gone = new Set(sessionIds);
  const { sessions, error } = getSessionList();
  const kept = sessions.filter(({ session_id }) => !gone.has(session_id));
  if (kept.length < sessions.length) sessionListStore.set({ sessions: kept, error });
}

/** Empties all that one connection told, for the next one. */
export function resetSessionStores(): void {
  setCurrentRuntime(null);
  forgetConnectionFailure();
  clearRelayWaits();
  resetModels();
  resetHarnesses();
  resetSessions();
  resetSessionEvents();
  resetSessionHistories();
  resetPendingInteractions();
  resetLiveText();
}
