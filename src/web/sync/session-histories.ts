import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { joinStops } from "@mivo/shared/stores/join-stops";
import { createSignal } from "@mivo/shared/stores/signal";
import { useEffect, useSyncExternalStore } from "react";
import { currentRuntime, onRuntimeChange, useRuntimeClient } from "../stores/current-runtime";
import { memoizeByObject } from "../stores/memo";
import { getChats } from "../stores/records";
import { appendSessionEvents, getSessionEvents } from "../stores/session-events";
import { isAheadOf } from "../stores/session-status";
import { applySessionStatus, getSessionStatus } from "../stores/sessions";
import { useReadOnly } from "../ui/read-only";
import { markSessionsOpened, paintCopiedSessions } from "./copied-sessions";
import { retainSessionHistory } from "./session-follower";
import { readSessionEvents, sessionStatus } from "./session-readers";

// Lists of chats tell of sessions whose events nobody follows. What they need of those is read here, once.

interface SessionReads {
  readonly inFlight: Set<string>;
  /** The sessions whose history is to be read once their status has come. */
  readonly historyWanted: Set<string>;
  /** By what `failureNoticeKey` calls them. */
  readonly requestedFailures: Set<string>;
  failed: ReadonlySet<string>;
}

const readsThrough = memoizeByObject(
  (_client: RuntimeCaller): SessionReads => ({
    inFlight: new Set(),
    historyWanted: new Set(),
    requestedFailures: new Set(),
    failed: new Set(),
  }),
);
const readFailed = createSignal();

/** How many lists are on screen. */
let readers = 0;

/** Whether an answer may still be shown. */
const isWanted = (client: RuntimeCaller): boolean => readers > 0 && currentRuntime() === client;

/** Reads a session's status, and its events where they are wanted, unless they are there or on their way. */
export async function loadSessionStatusOnce(
  client: RuntimeCaller,
  sessionId: string,
  withHistory: boolean,
): Promise<void> {
  const known = getSessionStatus(sessionId);
  if (known && !(withHistory && isAheadOf(known, getSessionEvents(sessionId)))) return;
  const { inFlight, historyWanted } = readsThrough(client);
  const key = `${withHistory ? "history" : "status"}:${sessionId}`;
  if (inFlight.has(key)) return;
  if (withHistory && !known && inFlight.has(`status:${sessionId}`)) {
    historyWanted.add(sessionId);
    return;
  }
  inFlight.add(key);
  await loadStatus(client, sessionId, withHistory);
  inFlight.delete(key);
  if (historyWanted.delete(sessionId)) await loadSessionStatusOnce(client, sessionId, true);
}

async function loadStatus(client: RuntimeCaller, sessionId: string, withHistory: boolean): Promise<void> {
  const known = getSessionStatus(sessionId);
  const status = known ? { ok: true as const, data: known } : await sessionStatus(client, sessionId);
  if (!status.ok || !isWanted(client)) return;
  if (withHistory) {
    const events = await readSessionEvents(client, sessionId);
    if (!events.ok || !isWanted(client)) return;
    appendSessionEvents(sessionId, events.data);
  }
  // What came meanwhile is newer. Events stay true.
  if (getSessionStatus(sessionId) === known) applySessionStatus(status.data);
}

/** Reads what a failed session's log lacks, by what `failureNoticeKey` calls the failure. */
export async function loadThreadSessionHistory(client: RuntimeCaller, failureKey: string): Promise<void> {
  const reads = readsThrough(client);
  if (reads.requestedFailures.has(failureKey)) return;
  reads.requestedFailures.add(failureKey);
  const sessionId = sessionOfFailure(failureKey);
  const answer = await readSessionEvents(client, sessionId, getSessionEvents(sessionId).at(-1)?.seq);
  if (answer.ok && isWanted(client)) {
    appendSessionEvents(sessionId, answer.data);
    return;
  }
  reads.requestedFailures.delete(failureKey);
  if (answer.ok || reads.failed.has(failureKey)) return;
  reads.failed = new Set([...reads.failed, failureKey]);
  readFailed.emit();
}

const sessionOfFailure = (failureKey: string) => failureKey.slice(0, failureKey.lastIndexOf(":"));

const NONE: ReadonlySet<string> = new Set();

/** The failures whose events could not be read, so that nobody waits for them. */
export function getFailedHistoryReads(): ReadonlySet<string> {
  const client = currentRuntime();
  return client ? readsThrough(client).failed : NONE;
}

export function subscribeFailedHistoryReads(listener: () => void): () => void {
  return joinStops([readFailed.subscribe(listener), onRuntimeChange(listener)]);
}

export const useFailedHistoryReads = (): ReadonlySet<string> =>
  useSyncExternalStore(subscribeFailedHistoryReads, getFailedHistoryReads);

/** What a list needs; ids are separated by commas. */
export interface HistoryNeeds {
  readonly statuses: string;
  /** Of the sessions above, those whose events are needed too. */
  readonly histories: string;
  /** What `failureNoticeKey` says of failures that the logs do not tell of yet. */
  readonly failures: string;
}

const listed = (ids: string): readonly string[] => (ids === "" ? [] : ids.split(","));

/** Keeps the listed sessions loaded for as long as a view needs them. */
export function useSessionHistories({ statuses, histories, failures }: HistoryNeeds): void {
  const client = useRuntimeClient();
  const showsCopy = useReadOnly();
  useEffect(
    () => keepSessionHistories(client, { statuses, histories, failures }, showsCopy),
    [client, showsCopy, statuses, histories, failures],
  );
}

/** The same until the returned function is called. */
export function keepSessionHistories(
  client: RuntimeCaller | null,
  { statuses, histories, failures }: HistoryNeeds,
  showsCopy = false,
): () => void {
  readers += 1;
  let isCurrent = true;
  const releases: (() => void)[] = [];
  const isRetained = (sessionId: string) => {
    const release = retainSessionHistory(sessionId);
    if (release) releases.push(release);
    return release !== null;
  };
  const withHistory = new Set(listed(histories));
  if (showsCopy && withHistory.size > 0) void paintCopiedSessions([...withHistory], () => isCurrent);
  if (client) {
    const loads = listed(statuses).map((id) => {
      const wantsHistory = withHistory.has(id) && !isRetained(id);
      return () => loadSessionStatusOnce(client, id, wantsHistory);
    });
    const missing = listed(failures).flatMap((key) =>
      isRetained(sessionOfFailure(key)) ? [] : [() => loadThreadSessionHistory(client, key)],
    );
    void runInTurn([...missing, ...loads], () => isCurrent);
  }
  return () => {
    isCurrent = false;
    readers -= 1;
    // After the next list has taken its own hold of what is on both.
    queueMicrotask(joinStops(releases));
  };
}

const AT_ONCE = 6;

/** A person may have thousands of old sessions, and their Runtime other things to do. */
async function runInTurn(loads: readonly (() => Promise<void>)[], isCurrent: () => boolean): Promise<void> {
  const queue = loads.values();
  const runNext = async () => {
    for (const load of queue) {
      if (!isCurrent()) return;
      await load();
    }
  };
  await Promise.all(Array.from({ length: AT_ONCE }, runNext));
}

// What the person reads just now

/** The id of the chat or thread. */
export const watchedStore = createExternalStore<string | null>(null);

/** Says that the person reads this chat or thread, until the returned function is called. */
export function watchThread(id: string): () => void {
  const chats = getChats().filter((chat) => chat.id === id || chat.value.thread_id === id);
  markSessionsOpened(chats.flatMap(({ value }) => value.session_ids));
  watchedStore.set(id);
  return () => {
    if (watchedStore.getSnapshot() === id) watchedStore.set(null);
  };
}
