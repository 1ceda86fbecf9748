import type { ContinuationHistory } from "./continuation-history";
import { createKeyedStore, useKeyedStore, useKeyedValues } from "./keyed-store";
import { onAppDataReset } from "./lifecycle";
import { appendEventBatch } from "./session-events";

// How the sessions' histories reached the page, and how far they are.

/** What a session's history was read from last. */
export interface HistorySource {
  readonly source: "network" | "copy";
  readonly firstSeq?: number;
  readonly throughSeq: number;
}

type HistoryLoadState = "loading" | "failed";

/** There while the page holds only the end of a session's log. */
export interface OlderHistory {
  readonly pending: boolean;
}

/** By the chat, which is its first session. */
const histories = createKeyedStore<ContinuationHistory>();
const sources = createKeyedStore<HistorySource>();
const loadStates = createKeyedStore<HistoryLoadState>();
const loadFailures = new Map<string, string>();
const olderHistories = createKeyedStore<OlderHistory>();

onAppDataReset(() => {
  resetSessionHistories();
  loadFailures.clear();
  loadStates.clear();
  olderHistories.clear();
});

export function resetSessionHistories(): void {
  histories.clear();
  sources.clear();
}

/** Keeps the history of a chat with all its sessions, and their events. */
export function setHistory(history: ContinuationHistory): void {
  histories.set(history.root, history);
  appendEventBatch(
    new Map(history.segments.map(({ session_id }) => [session_id, history.logs.get(session_id) ?? []])),
  );
}

export function forgetHistories(chatIds: readonly string[]): void {
  histories.setAll(chatIds.map((id) => [id, undefined] as const));
}

export const getHistory = histories.get;

export function useHistory(chatId: string | null): ContinuationHistory | undefined {
  return useKeyedStore(histories, chatId);
}

/** Notes where a history came from. The first note of a source holds. */
export function setHistorySource(sessionId: string, source: HistorySource): void {
  if (sources.get(sessionId)?.source !== source.source) sources.set(sessionId, source);
}

/** Notes a history shown from the copy, unless it was read from the Runtime since. */
export function setHistorySourceFromCopy(sessionId: string, throughSeq: number): void {
  if (sources.get(sessionId)?.source !== "network") sources.set(sessionId, { source: "copy", throughSeq });
}

export function clearHistorySources(sessionIds?: readonly string[]): void {
  if (sessionIds) sources.setAll(sessionIds.map((id) => [id, undefined] as const));
  else sources.clear();
}

export const getHistorySource = sources.get;

export function useHistorySource(sessionId: string | null): HistorySource | undefined {
  return useKeyedStore(sources, sessionId);
}

/** Null: the history is neither being read nor did reading it fail. */
export function setHistoryLoadState(
  sessionId: string,
  state: HistoryLoadState | null,
  failure?: string,
): void {
  if (state === "failed" && failure !== undefined) loadFailures.set(sessionId, failure);
  else loadFailures.delete(sessionId);
  if ((loadStates.get(sessionId) ?? null) === state) return;
  if (state !== null && sources.get(sessionId)?.source === "network") sources.set(sessionId, undefined);
  loadStates.set(sessionId, state ?? undefined);
}

/** What made the last reading of the session's history fail. */
export const historyLoadFailure = (sessionId: string): string | undefined => loadFailures.get(sessionId);

export function setOlderHistory(sessionId: string, state: OlderHistory | null): void {
  olderHistories.set(sessionId, state ?? undefined);
}

export const useOlderHistory = (sessionId: string | null): OlderHistory | undefined =>
  useKeyedStore(olderHistories, sessionId);

export const getHistoryLoadState = loadStates.get;

/** In the order of the sessions. */
export function useHistoryLoadStates(
  sessionIds: readonly string[],
): readonly (HistoryLoadState | undefined)[] {
  return useKeyedValues(loadStates, sessionIds);
}
