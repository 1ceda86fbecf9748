/*
 * Keeps a row for each thread, sorted within its project, and rebuilds just those that a change
 * concerns. `restructure` takes the complete records and sets up the indexes that lead from a
 * session to its thread; `update`, `setWaiting` and `watch` look threads up there, so a session
 * not yet placed is passed over. Changes reach the rows through `updateRows`. Beside that,
 * `noteEnd` records which sessions have ended, and `getNeeds` tells which statuses and histories
 * are wanted for them. Whatever stays equal keeps its identity, so that readers can compare by
 * reference.
 */
import { isOpenSessionState } from "@mivo/shared/runtime/protocol/enums";
import type { SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import { sameElements } from "@mivo/shared/values/equality";
import { reuseUnchanged } from "@mivo/shared/values/reuse";
import type { ChatViewRow } from "../stores/chats-view";
import type { RecordRow } from "../stores/records";
import { getSessionEvents } from "../stores/session-events";
import { ownerOfSession } from "../stores/session-parents";
import { getSessionStatus, sessionState } from "../stores/sessions";
import type { HistoryNeeds } from "../sync/session-histories";
import { buildThreadRow, byActivity, type ThreadParts, type ThreadRow } from "./thread-rows";

interface ThreadRecords {
  readonly threads: readonly RecordRow<"threads">[];
  readonly chats: readonly ChatViewRow[];
  readonly coworkers: readonly RecordRow<"coworkers">[];
  readonly listed: readonly SessionListEntry[];
}

type RowsByProject = ReadonlyMap<string, readonly ThreadRow[]>;
type ThreadNeeds = Pick<HistoryNeeds, "statuses" | "histories">;

/**
 * The record is compared by reference, chats and sessions element by element, because
 * `restructure` builds new lists every time.
 */
const hasSameParts = (one: ThreadParts, other: ThreadParts) =>
  one.value === other.value &&
  sameElements(one.chats, other.chats) &&
  sameElements(one.sessionIds, other.sessionIds);

/** Keeps the rows of all threads. What happens in a session costs as much as its own thread. */
export function createLiveThreads() {
  let threads: ReadonlyMap<string, ThreadParts> = new Map();
  let idsByProject: ReadonlyMap<string, string[]> = new Map();
  // From a session to its thread. A session found in two threads counts for the later one.
  let bySession: ReadonlyMap<string, string> = new Map();
  let byGroup: ReadonlyMap<string, string> = new Map();
  // The coworker list as last seen; another reference means that names may have changed.
  let named: ThreadRecords["coworkers"] = [];
  let names: ReadonlyMap<string, string> = new Map();
  let waiting: ReadonlyMap<string, number> = new Map();
  let watched: string | null = null;

  const rows = new Map<string, ThreadRow>();
  let rowsByProject: RowsByProject = new Map();
  /** Sessions that ended are followed by nobody, yet the rows tell of them: of some, with what happened there. */
  const ended = new Map<string, { readonly withHistory: boolean }>();
  // Null when out of date; `getNeeds` builds it again on demand.
  let needs: ThreadNeeds | null = null;

  const sources = {
    statusOf: getSessionStatus,
    stateOf: sessionState,
    logOf: getSessionEvents,
    // Reads `names` at the time of the call. The variable is replaced by `restructure`, so handing
    // over the map itself would leave the rows with old names.
    coworkerName: (id: string) => names.get(id),
    waitingIn: (sessionId: string) => waiting.get(sessionId) ?? 0,
  };

  function noteEnd(sessionId: string): void {
    const state = sessionState(sessionId);
    const threadId = bySession.get(sessionId);
    // A session that belongs to no thread, or whose state isn't known, doesn't count as ended and
    // is dropped from `ended`.
    const isEnded = threadId !== undefined && state !== undefined && !isOpenSessionState(state);
    // The history is wanted for a failed session, and for any ended one while its thread is being
    // read.
    const withHistory = isEnded && (state === "failed" || threadId === watched);
    const known = ended.get(sessionId);
    // Leaves `needs` alone when nothing changed. If a session is known without history and its
    // thread is now watched, false meets true, and the entry is replaced.
    if ((known !== undefined) === isEnded && (known?.withHistory ?? false) === withHistory) return;
    if (isEnded) ended.set(sessionId, { withHistory });
    else ended.delete(sessionId);
    needs = null;
  }

  /** Brings the threads' rows up to date. */
  function updateRows(threadIds: Iterable<string>): void {
    const changed = new Set<string>();
    for (const id of threadIds) {
      const thread = threads.get(id);
      if (!thread) continue;
      const known = rows.get(id);
      // Gives back the known row if the new one is equal, which the comparison two lines on relies
      // on.
      const row = reuseUnchanged(known, buildThreadRow(thread, { ...sources, watched }));
      rows.set(id, row);
      if (row !== known) changed.add(thread.value.project_id);
    }
    // Runs after the loop, so the lists are built from finished rows. Projects without a change
    // keep their list.
    if (changed.size > 0) rowsByProject = new Map([...rowsByProject, ...[...changed].map(withRows)]);
  }
  const withRows = (projectId: string) => {
    const own = (idsByProject.get(projectId) ?? []).flatMap((id) => rows.get(id) ?? []);
    return [projectId, byActivity(own)] as const;
  };

  return {
    /** Takes all threads as records and session lists have them now; in the `touched` sessions something is new. */
    restructure(
      { threads: records, chats, coworkers, listed }: ThreadRecords,
      statusIds: Iterable<string>,
      touched: Iterable<string>,
    ) {
      const before = threads;
      const isRenamed = coworkers !== named;
      named = coworkers;
      names = new Map(coworkers.map(({ id, value }) => [id, value.name]));
      byGroup = new Map(records.map(({ id, value }) => [value.group_id, id]));
      const parts = new Map(
        records.map(({ id }) => [id, { chats: [] as ChatViewRow[], sessionIds: new Set<string>() }]),
      );
      // Needs `byGroup` and `parts` to be filled already. A session whose group belongs to no
      // thread is skipped.
      const addInGroup = (id: string, group = "") => {
        const own = parts.get(byGroup.get(group) ?? "");
        // What coworkers learn from the thread is no news in it.
        if (own && ownerOfSession(id).kind !== "review") own.sessionIds.add(id);
      };
      // Listed sessions, known statuses and the chats' own sessions overlap; the Set in `parts`
      // takes each id once.
      for (const { group_id, session_id } of listed) addInGroup(session_id, group_id);
      for (const id of statusIds) addInGroup(id, getSessionStatus(id)?.group_id);
      for (const chat of chats) {
        const own = parts.get(chat.value.thread_id ?? "");
        own?.chats.push(chat);
        for (const id of chat.value.session_ids) own?.sessionIds.add(id);
      }
      threads = new Map(
        records.map(({ id, value }) => {
          const { chats: own = [], sessionIds = [] } = parts.get(id) ?? {};
          const thread = { id, value, chats: own, sessionIds: [...sessionIds] };
          const known = before.get(id);
          // Keeping the old object is what lets `isNew` below recognise an unchanged thread by
          // reference.
          return [id, known && hasSameParts(known, thread) ? known : thread];
        }),
      );
      idsByProject = new Map(records.map(({ value }) => [value.project_id, []]));
      for (const { id, value } of records) idsByProject.get(value.project_id)?.push(id);
      bySession = new Map(
        [...threads.values()].flatMap(({ id, sessionIds }) => sessionIds.map((session) => [session, id])),
      );
      const gone = [...before.values()].filter(({ id }) => !threads.has(id));
      for (const { id } of gone) rows.delete(id);
      // A removed thread is no longer passed to `updateRows`, so its project has to be marked here
      // or the list would still show it.
      const shrunk = new Set(gone.map(({ value }) => value.project_id));
      // Comes first for sessions that no longer belong to a thread: the loop over `bySession`
      // doesn't meet them, and they would stay in `ended`.
      for (const id of ended.keys()) noteEnd(id);
      for (const id of bySession.keys()) noteEnd(id);
      // A new coworker list makes every thread count as new, since a name may appear in any row.
      const isNew = (id: string) => isRenamed || threads.get(id) !== before.get(id);
      const ofTouched = [...touched].flatMap((id) => bySession.get(id) ?? []);
      updateRows(new Set([...[...threads.keys()].filter(isNew), ...ofTouched]));
      // Goes by the current projects, so one without threads drops out. The others keep their list
      // unless they lost a thread or have none yet.
      rowsByProject = new Map(
        [...idsByProject.keys()].map((id) => [
          id,
          (shrunk.has(id) ? undefined : rowsByProject.get(id)) ?? withRows(id)[1],
        ]),
      );
    },

    /** Something is new in these sessions. */
    update(sessionIds: Iterable<string>): void {
      const ids = new Set<string>();
      for (const sessionId of sessionIds) {
        const threadId = bySession.get(sessionId);
        if (threadId === undefined) continue;
        noteEnd(sessionId);
        ids.add(threadId);
      }
      updateRows(ids);
    },

    /** Takes how much waits for the person in each session. */
    setWaiting(next: ReadonlyMap<string, number>): void {
      const before = waiting;
      waiting = next;
      // Takes the keys of both maps, as a session may have vanished from the new one: with 2
      // before and no entry now, 2 differs from undefined and its row is rebuilt.
      const changed = [...before.keys(), ...next.keys()].filter((id) => before.get(id) !== next.get(id));
      updateRows(new Set(changed.flatMap((id) => bySession.get(id) ?? [])));
    },

    /** The person reads this chat or thread now. */
    watch(id: string | null): void {
      const left = watched;
      // Set before the loop because `noteEnd` and `updateRows` read it. The thread just left gives
      // up the histories it needed only for being read; an id that is no thread's changes no row.
      watched = id;
      for (const threadId of [left, id]) {
        const thread = threads.get(threadId ?? "");
        thread?.sessionIds.forEach(noteEnd);
        if (thread) updateRows([thread.id]);
      }
    },

    /** By project; the same map until a row changes. */
    getRows: (): RowsByProject => rowsByProject,

    getNeeds(): ThreadNeeds {
      // With a ended and b ended with history, this gives "a,b" and "b". Joined strings can be
      // compared by value.
      needs ??= {
        statuses: [...ended.keys()].join(),
        histories: [...ended].flatMap(([id, { withHistory }]) => (withHistory ? [id] : [])).join(),
      };
      return needs;
    },
  };
}
