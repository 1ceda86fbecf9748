import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { createSignal } from "@mivo/shared/stores/signal";
import { useMemo } from "react";
import { EMPTY_LOG, type EventLog, filterLog, mergeEvents } from "./event-log";
import { createKeyedStore, useKeyedSelector, useKeyedStore, useKeyedValues } from "./keyed-store";
import { onAppDataReset } from "./lifecycle";
import { endLiveText } from "./live-text";

/** Where events come from: the Runtime itself, or the copy that this computer keeps. */
type EventSource = "runtime" | "copy";
type EventBatch = ReadonlyMap<string, readonly SessionEvent[]>;

const sessionEventsStore = createKeyedStore<EventLog>();
const copiedEvents = new WeakSet<SessionEvent>();
const newEvents = createSignal<[added: EventBatch, source: EventSource]>();

onAppDataReset(sessionEventsStore.clear);

/** Takes the events of one session. Events that its log holds already change nothing. */
export function appendSessionEvents(
  sessionId: string,
  events: readonly SessionEvent[],
  source: EventSource = "runtime",
): void {
  appendEventBatch(new Map([[sessionId, events]]), source);
}

/** Takes the events of any number of sessions, as one change. */
export function appendEventBatch(batch: EventBatch, source: EventSource = "runtime"): void {
  const next = new Map<string, EventLog>();
  const addedEvents = new Map<string, readonly SessionEvent[]>();
  const liveEvents = new Map<string, readonly SessionEvent[]>();
  for (const [sessionId, events] of batch) {
    const known = getSessionEvents(sessionId);
    const { log, added } = mergeEvents(known, events);
    if (added.length === 0) continue;
    next.set(sessionId, log);
    addedEvents.set(sessionId, added);
    // Older history also tells of turns that ended, which are not the one that is being written.
    const last = known.at(-1)?.seq ?? 0;
    liveEvents.set(
      sessionId,
      added.filter(({ type, seq }) => seq > last || type === "text"),
    );
    if (source === "copy") for (const event of added) copiedEvents.add(event);
  }
  if (next.size === 0) return;
  sessionEventsStore.setAll(next);
  endLiveText(liveEvents);
  newEvents.emit(addedEvents, source);
}

export const isCopiedEvent = (event: SessionEvent): boolean => copiedEvents.has(event);

/** Hears once of each event that is new to the page. */
export const onNewSessionEvents = newEvents.subscribe;

/**
 * Drops what came from the copy, unless the newest page of the history, which begins at `firstSeq`, joins it: a
 * log has no holes.
 */
export function dropCopiedEvents(sessionId: string, firstSeq: number): void {
  const log = getSessionEvents(sessionId);
  const isCopied = (event: SessionEvent) => copiedEvents.has(event);
  const last = log.findLast(isCopied);
  if (last && last.seq < firstSeq - 1)
    sessionEventsStore.set(
      sessionId,
      filterLog(log, (event) => !isCopied(event)),
    );
}

export function forgetSessionEvents(sessionIds: readonly string[]): void {
  sessionEventsStore.setAll(sessionIds.map((id) => [id, undefined] as const));
}

export const resetSessionEvents = sessionEventsStore.clear;

export const getSessionEvents = (sessionId: string): EventLog =>
  sessionEventsStore.get(sessionId) ?? EMPTY_LOG;

/** Every session's log; made anew after each change, so ask for one session where that will do. */
export const getAllSessionEvents = sessionEventsStore.getSnapshot;
export const subscribeAllSessionEvents = sessionEventsStore.subscribe;
export const subscribeSessionEvents = sessionEventsStore.subscribeTo;

/** The session's events; null reads nothing. */
export function useSessionEvents(sessionId: string | null): EventLog {
  return useKeyedStore(sessionEventsStore, sessionId) ?? EMPTY_LOG;
}

const holdsEvents = (log: EventLog | undefined) => log !== undefined && log.length > 0;

/** Whether the page holds any of the session's events. */
export const useHasSessionEvents = (sessionId: string): boolean =>
  useKeyedSelector(sessionEventsStore, sessionId, holdsEvents);

const logOrEmpty = (log: EventLog | undefined) => log ?? EMPTY_LOG;

/** The logs of several sessions, in their order. */
export function useSessionLogs(sessionIds: readonly string[]): readonly EventLog[] {
  const found = useKeyedValues(sessionEventsStore, sessionIds);
  return useMemo(() => found.map(logOrEmpty), [found]);
}
