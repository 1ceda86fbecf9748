import { isTrainingChat } from "@mivo/shared/records/chat";
import { isAtWork, type UnfinishedWork, waitsForPerson } from "@mivo/shared/runtime/session-work";
import { createSignal } from "@mivo/shared/stores/signal";
import { reuseUnchanged } from "@mivo/shared/values/reuse";
import { useCallback, useSyncExternalStore } from "react";
import { placeNameOf } from "../chat/delivery/session-transcript";
import { compileHelperChats, helperRunsStore } from "../coworkers/helper-runs";
import { getOpenProposals } from "../coworkers/open-proposals";
import { pickCoworker } from "../coworkers/pick";
import { useStoreSelector } from "../hooks/use-store";
import { regionStore } from "../i18n/region";
import { subscribeTextLocale } from "../i18n/store";
import { getI18n } from "../i18n/use-i18n";
import { getLimitProposals } from "../limits/open-proposals";
import { limitRemovalApprovals } from "../limits/removal-approvals";
import type { ChatViewRow } from "../stores/chats-view";
import { runSafely } from "../stores/lifecycle";
import { subscribeLoadedTables, tablesLoaded } from "../stores/loaded";
import { memoizeByObject } from "../stores/memo";
import {
  chatsStore,
  coworkersStore,
  findChat,
  firstRunStore,
  getChatsView,
  getCoworkers,
  getFirstRun,
  getHardLimits,
  getProjects,
  getThreads,
  getTrainedTasks,
  hardLimitsStore,
  memorySuggestionsStore,
  projectsStore,
  threadsStore,
  trainedTasksStore,
  userTasksStore,
} from "../stores/records";
import { getSessionDecisions, subscribeDecisions } from "../stores/send-queue";
import { getSessionEvents, subscribeAllSessionEvents } from "../stores/session-events";
import { isSummarySession, parentOfSession } from "../stores/session-parents";
import {
  findSession,
  getSessionStatus,
  getSessionStatuses,
  getSessions,
  subscribeSessionList,
  subscribeSessionStatuses,
} from "../stores/sessions";
import {
  getFailedHistoryReads,
  type HistoryNeeds,
  subscribeFailedHistoryReads,
  useSessionHistories,
  watchedStore,
} from "../sync/session-histories";
import { lateRunStore, nextRunOf, nextRunStore } from "../tasks/next-runs";
import { type BoardCore, buildNeedsYouBoard } from "./build-board";
import { chatNews, chatRowOf } from "./chat-rows";
import { arrangeChats, type ChatArrangement, type ChatRecordRow, type ChatRow } from "./chat-tree";
import { createLiveThreads } from "./live-threads";
import type { HelperPermission } from "./pending";
import { needsPreviewStore } from "./preview";
import { requestReaderStore } from "./request-reader";
import { createFactsReader, type RequestReader, type SessionFacts } from "./session-facts";
import type { ThreadRow } from "./thread-rows";
import { todoRows } from "./todos";
import { isApproval, type Waiting } from "./waiting";

/** A project with its threads. */
export interface ChannelProject {
  readonly id: string;
  readonly name: string;
  /** The latest activity first. */
  readonly threads: readonly ThreadRow[];
  /** Who leads a new thread where nobody was named. */
  readonly newThreadCoworkerId: string | null;
}

/** All that waits for the person, and all chats as lists show them. What says the same stays the same object. */
export interface NeedsYouBoard extends BoardCore {
  readonly model: BoardCore["model"] & { readonly channelProjects: readonly ChannelProject[] };
}

interface BoardClock {
  readonly now: () => number;
  /** Calls back after so many milliseconds, unless the returned function is called before. */
  readonly schedule: (callback: () => void, ms: number) => () => void;
}

const CLOCK: BoardClock = {
  now: Date.now,
  schedule(callback, ms) {
    const timer = setTimeout(callback, ms);
    return () => clearTimeout(timer);
  },
};

/** While the records of so many chats still arrive, a page of them after the other, the board rests in between. */
const MANY_CHATS = 500;
const REST_MS = 2000;
/** Mostly all of them are there by then, and the board is built once. */
const FIRST_REST_MS = 100;

/** What the board is built of. */
export const NEEDS_YOU_TABLES = [
  "chats",
  "coworkers",
  "projects",
  "threads",
  "trained_tasks",
  "hard_limits",
  "user_tasks",
  "memory_suggestions",
] as const;

const areChatsArriving = (): boolean => getChatsView().length > MANY_CHATS && !tablesLoaded(NEEDS_YOU_TABLES);

const readInputs = (now: number) => ({
  /** Tomorrow's run is today's by midnight. */
  today: new Date(now).toDateString(),
  nextRuns: nextRunStore.getSnapshot(),
  i18n: getI18n(),
  projects: getProjects(),
  coworkers: getCoworkers(),
  chats: getChatsView(),
  threads: getThreads(),
  tasks: getTrainedTasks(),
  limits: getHardLimits(),
  todos: userTasksStore.getSnapshot(),
  proposals: getOpenProposals(),
  limitProposals: getLimitProposals(),
  notes: memorySuggestionsStore.getSnapshot(),
  lateRuns: lateRunStore.getSnapshot(),
  firstRun: getFirstRun(),
  runs: helperRunsStore.getSnapshot(),
  listed: getSessions(),
  failedReads: getFailedHistoryReads(),
  watched: watchedStore.getSnapshot(),
  scene: needsPreviewStore.getSnapshot(),
  requestReader: requestReaderStore.getSnapshot(),
});
type Inputs = ReturnType<typeof readInputs>;

const INPUT_SIGNALS: readonly ((listener: () => void) => unknown)[] = [
  projectsStore.subscribe,
  coworkersStore.subscribe,
  chatsStore.subscribe,
  threadsStore.subscribe,
  trainedTasksStore.subscribe,
  hardLimitsStore.subscribe,
  userTasksStore.subscribe,
  memorySuggestionsStore.subscribe,
  lateRunStore.subscribe,
  firstRunStore.subscribe,
  nextRunStore.subscribe,
  needsPreviewStore.subscribe,
  requestReaderStore.subscribe,
  helperRunsStore.subscribe,
  subscribeTextLocale,
  regionStore.subscribe,
  subscribeSessionList,
  subscribeFailedHistoryReads,
  watchedStore.subscribe,
  subscribeLoadedTables,
];
const SESSION_SIGNALS: readonly ((listener: (ids: readonly string[]) => void) => unknown)[] = [
  subscribeSessionStatuses,
  subscribeAllSessionEvents,
  subscribeDecisions,
];

/**
 * Follows the stores from the first reader on. An event costs as much as there is to say of its own session and thread:
 * all chats are gone through only when something changes that lists show of one.
 */
export function createNeedsYouBoard({ now, schedule }: BoardClock = CLOCK) {
  const changed = createSignal();
  let isFollowing = false;
  /** The sessions of which something is new. */
  const touched = new Set<string>();
  let inputs: Inputs | null = null;

  const facts = new Map<string, SessionFacts>();
  /** The sessions at work, and those that wait for the person. */
  const busy = new Set<string>();
  /** By session: work that stands still. */
  let unfinished: ReadonlyMap<string, UnfinishedWork> = new Map();
  /** Some came or went, and with them who started whom. */
  let haveSessionsChanged = false;
  let chats: ReadonlyMap<string, ChatViewRow> = new Map();
  let recordRowOf: (chat: ChatViewRow) => ChatRecordRow;
  let recordRows: readonly ChatRecordRow[] = [];
  let rows = new Map<string, ChatRow>();
  const changedRows = new Set<string>();
  /** By chat: what has to be read before its failure can be called by its name. */
  const failures = new Map<string, string>();
  const threads = createLiveThreads();

  let places: ReturnType<typeof namedPlaces>;
  let arrangement: ChatArrangement | null = null;
  /** The arrangement still says where each chat stands. */
  let isArranged = false;
  let core: BoardCore | null = null;
  let threadRows = threads.getRows();
  let channels: readonly ChannelProject[] = [];
  let board: NeedsYouBoard | null = null;
  let needs: HistoryNeeds = { statuses: "", histories: "", failures: "" };
  /** When the board says something else though nothing has happened. */
  let due: number | null = null;
  let isOverdue = false;
  let restsUntil = 0;
  let cancelTimer = () => {};
  /** What the listeners know of. */
  let told: readonly unknown[] = [];

  let requestsOf: RequestReader = () => NO_REQUESTS;
  const readFacts = createFactsReader({
    statusOf: getSessionStatus,
    logOf: getSessionEvents,
    requestsOf: (...session) => requestsOf(...session),
  });

  /** Says whether something changed that lists may show. */
  function updateFacts(sessionId: string): boolean {
    const known = facts.get(sessionId);
    const next = reuseUnchanged(known, readFacts(sessionId));
    if (next === known) return false;
    if (next) facts.set(sessionId, next);
    else facts.delete(sessionId);
    if (next && (isAtWork(next.state) || next.requests.length > 0)) busy.add(sessionId);
    else busy.delete(sessionId);
    if (!known || !next) haveSessionsChanged = true;
    return true;
  }

  /** Gives the chat's row, the same one as before while it shows the same. */
  function rowOf(record: ChatRecordRow, chat: ChatViewRow, { failedReads, watched }: Inputs): ChatRow {
    const sources = { statusOf: getSessionStatus, logOf: getSessionEvents, failedReads, watched };
    const { failure, ...news } = chatNews(chat, sources);
    if (failure) failures.set(chat.id, failure);
    else failures.delete(chat.id);
    const known = rows.get(chat.id);
    const row = reuseUnchanged(known, { ...record, ...news });
    if (row !== known) changedRows.add(chat.id);
    return row;
  }

  function takeChats(next: Inputs): void {
    const before = { chats, records: new Map(recordRows.map((record) => [record.id, record])) };
    // The newest first: ids grow with time. The cache has them in the order of their last change.
    const shown = next.chats
      .filter(({ value }) => !isTrainingChat(value))
      .toSorted((one, other) => (one.id < other.id ? 1 : -1));
    const records = reuseUnchanged(recordRows, shown.map(recordRowOf));
    if (records !== recordRows) isArranged = false;
    recordRows = records;
    chats = new Map(shown.map((chat) => [chat.id, chat]));
    rows = new Map(
      shown.map((chat, index) => {
        const record = records[index] as ChatRecordRow;
        const known = rows.get(chat.id);
        const isSame = before.chats.get(chat.id) === chat && before.records.get(chat.id) === record;
        return [chat.id, known && isSame ? known : rowOf(record, chat, next)];
      }),
    );
    for (const id of failures.keys()) if (!chats.has(id)) failures.delete(id);
  }

  /** Says whether one of the chats shows something else now. */
  function updateRows(chatIds: Iterable<string>, next: Inputs): boolean {
    let isChanged = false;
    for (const id of new Set(chatIds)) {
      const chat = chats.get(id);
      const known = rows.get(id);
      if (!chat || !known) continue;
      const row = rowOf(known, chat, next);
      if (row === known) continue;
      rows.set(id, row);
      isChanged = true;
    }
    return isChanged;
  }

  function buildCore(next: Inputs): BoardCore {
    const { projects, shownProjects, coworkers } = places;
    if (!arrangement || !isArranged) {
      const placed = { projects: shownProjects, coworkers, chats: recordRows, parentOf: parentOfSession };
      arrangement = arrangeChats(placed, arrangement);
      isArranged = true;
    }
    const nameIn = (named: readonly { readonly id: string; readonly name: string }[]) => (id: string) =>
      named.find((each) => each.id === id)?.name;
    const built = buildNeedsYouBoard({
      projects,
      shownProjects,
      coworkers,
      arrangement,
      busy,
      text: next.i18n.text,
      now: now(),
      chats: rows,
      changedChats: changedRows,
      factsOf: (id) => facts.get(id),
      listedState: (id) => findSession(id)?.state,
      parentOf: parentOfSession,
      isSummary: isSummarySession,
      runs: next.runs,
      compiling: compileHelperChats(next.limits),
      unfinished,
      proposals: next.proposals,
      limitProposals: next.limitProposals,
      notes: next.notes,
      lateRuns: next.lateRuns,
      coworkerOfTask: (id) => taskOf(id)?.coworker_id,
      removals: limitRemovalApprovals(next.limits, coworkers, projects, next.i18n.text),
      todos: todoRows({
        tasks: next.todos,
        chatOf: (sessionId) => rows.get(findChat(sessionId)?.id ?? ""),
        coworkerName: nameIn(coworkers),
        projectName: nameIn(projects),
      }),
      ...next.scene?.board,
    });
    changedRows.clear();
    const midnight = recordRows.some(({ schedule }) => schedule) ? nextMidnight(now()) : null;
    const times = [built.nextDue, midnight].filter((time) => time !== null);
    callBackAt(times.length > 0 ? Math.min(...times) : null);
    return reuseUnchanged(core, built.core);
  }

  function callBackAt(at: number | null): void {
    if (at === due) return;
    cancelTimer();
    due = at;
    cancelTimer = at === null ? () => {} : schedule(onDue, Math.max(at - now(), 0));
  }

  /** A timer may be early: then the next one is set for the same moment. */
  function onDue(): void {
    due = null;
    isOverdue = true;
    tellChanges();
  }

  function rest(ms: number): void {
    restsUntil = now() + ms;
    schedule(tellChanges, ms);
  }

  function refresh(): NeedsYouBoard {
    const last = inputs;
    const next = readInputs(now());
    const isNew = (...names: readonly (keyof Inputs)[]) =>
      last === null || names.some((name) => last[name] !== next[name]);
    const isDue = isOverdue || (due !== null && now() >= due);
    if (board && !isDue && touched.size === 0 && !isNew(...INPUT_NAMES)) return board;
    if (board && areChatsArriving()) {
      if (restsUntil === 0) rest(FIRST_REST_MS);
      if (now() < restsUntil) return board;
      rest(REST_MS);
    } else restsUntil = 0;
    isOverdue = false;
    inputs = next;

    haveSessionsChanged = isNew("listed") && touchListed(last?.listed ?? [], next.listed);
    // The name of a project stands in what is asked there.
    if (isNew("projects", "chats")) for (const id of busy) touched.add(id);
    if (next.requestReader && isNew("requestReader")) {
      requestsOf = next.requestReader({ decisionsOf: getSessionDecisions, projectOf: placeNameOf });
      for (const [id, status] of getSessionStatuses()) if (waitsForPerson(status)) touched.add(id);
    }
    if (last === null) for (const id of getSessionStatuses().keys()) touched.add(id);
    const sessionIds = [...touched];
    touched.clear();

    const changedFacts = sessionIds.filter(updateFacts);
    const workOf = (id: string) => facts.get(id)?.unfinished ?? undefined;
    if (changedFacts.some((id) => workOf(id) !== unfinished.get(id)))
      unfinished = withEntries(unfinished, changedFacts, workOf);
    if (isNew("projects", "coworkers")) places = namedPlaces(next);
    if (haveSessionsChanged || isNew("projects", "coworkers")) isArranged = false;
    // Meanwhile the scene was drawn in its place.
    if (isNew("scene")) arrangement = null;
    const isRetold = isNew("i18n", "tasks", "nextRuns", "today");
    if (isRetold) {
      const sources = { i18n: next.i18n, taskOf, nextRunOf, now: new Date(now()) };
      recordRowOf = memoizeByObject((chat) => chatRowOf(chat, sources));
    }
    if (isRetold || isNew("chats")) takeChats(next);
    // The first rows are new already.
    const hasNewRows =
      last !== null &&
      updateRows(
        [
          ...sessionIds.flatMap((id) => findChat(id)?.id ?? []),
          ...(isNew("watched") ? [last?.watched ?? "", next.watched ?? ""] : []),
          ...(isNew("failedReads") ? failures.keys() : []),
        ],
        next,
      );

    const before = { core, channels };
    if (!core || isDue || hasNewRows || changedFacts.length > 0 || isNew(...CORE_INPUTS))
      core = buildCore(next);
    if (isNew("watched")) threads.watch(next.watched);
    if (haveSessionsChanged || isNew("threads", "chats", "coworkers"))
      threads.restructure(next, facts.keys(), sessionIds);
    else threads.update(sessionIds);
    if (core !== before.core) threads.setWaiting(waitingBySession(core.waiting));
    const isOtherProject =
      isNew("projects", "coworkers", "firstRun") || core.projects !== before.core?.projects;
    if (isOtherProject || threads.getRows() !== threadRows) {
      threadRows = threads.getRows();
      channels = channelsOf(core.projects, next, threadRows, channels);
    }
    if (!board || core !== before.core || channels !== before.channels)
      board = { ...core, model: { ...core.model, channelProjects: channels } };
    const missing = [...failures.values()].toSorted().join();
    needs = reuseUnchanged(needs, { ...threads.getNeeds(), failures: missing });
    return board;
  }

  /** Touches the sessions of which the list says something else. Says whether any came or went. */
  function touchListed(before: Inputs["listed"], listed: Inputs["listed"]): boolean {
    let isOther = before.length !== listed.length;
    listed.forEach((entry, index) => {
      const earlier = before[index];
      if (earlier === entry) return;
      touched.add(entry.session_id);
      if (earlier?.session_id !== entry.session_id) isOther = true;
    });
    return isOther;
  }

  /** Whoever changed a store goes on, whatever happens here. */
  const tellChanges = () =>
    runSafely(() => {
      if (!changed.isHeard()) return;
      refresh();
      // Somebody may have read the board before this store's turn came.
      if (board === told[0] && needs === told[1]) return;
      told = [board, needs];
      changed.emit();
    }, "needs_you.board");

  function follow(): void {
    if (isFollowing) return;
    isFollowing = true;
    for (const subscribe of INPUT_SIGNALS) subscribe(tellChanges);
    for (const subscribe of SESSION_SIGNALS)
      subscribe((ids) => {
        for (const id of ids) touched.add(id);
        tellChanges();
      });
  }

  return {
    getSnapshot(): NeedsYouBoard {
      follow();
      return refresh();
    },
    /** What is to be loaded for the board to tell everything. */
    getNeeds(): HistoryNeeds {
      follow();
      refresh();
      return needs;
    },
    /** Hears of a change of the board or its needs, and of nothing else. */
    subscribe(listener: () => void): () => void {
      follow();
      if (!changed.isHeard()) told = [refresh(), needs];
      return changed.subscribe(listener);
    },
  };
}

function withEntries<Value>(
  map: ReadonlyMap<string, Value>,
  ids: readonly string[],
  read: (id: string) => Value | undefined,
): ReadonlyMap<string, Value> {
  const next = new Map(map);
  for (const id of ids) {
    const value = read(id);
    if (value === undefined) next.delete(id);
    else next.set(id, value);
  }
  return next;
}

const NO_REQUESTS: ReturnType<RequestReader> = [];
const INPUT_NAMES = Object.keys(readInputs(0)) as readonly (keyof Inputs)[];
/** The others show in the threads, or through the sessions and rows that they concern. */
const CORE_INPUTS = INPUT_NAMES.filter(
  (name) => !["threads", "firstRun", "listed", "watched", "failedReads"].includes(name),
);

function nextMidnight(now: number): number {
  const day = new Date(now);
  return new Date(day.getFullYear(), day.getMonth(), day.getDate() + 1).getTime();
}

function namedPlaces({ projects, coworkers }: Inputs) {
  const named = projects.map(({ id, value }) => ({ id, name: value.name }));
  const projectIds = named.map(({ id }) => id);
  return {
    projects: named,
    shownProjects: named.filter((_, index) => !projects[index]?.value.archived),
    coworkers: coworkers.map(({ id, value }) => ({ id, name: value.name, projectIds })),
  };
}

const taskOf = (id: string) => getTrainedTasks().find((task) => task.id === id)?.value;

/** What is asked, and what is proposed: that counts at the chat's first session, whose id is the chat's. */
function waitingBySession(all: readonly Waiting[]): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  const add = (sessionId: string, count: number) =>
    counts.set(sessionId, (counts.get(sessionId) ?? 0) + count);
  for (const each of all) {
    if (isApproval(each)) add(each.sessionId, 1 + each.waiting);
    if (each.type === "proposal" || each.type === "limits") add(each.chatId, 1);
  }
  return counts;
}

const NO_THREADS: readonly ThreadRow[] = [];

function channelsOf(
  projects: BoardCore["projects"],
  { coworkers, firstRun }: Inputs,
  rows: ReadonlyMap<string, readonly ThreadRow[]>,
  before: readonly ChannelProject[],
): readonly ChannelProject[] {
  const newThreadCoworkerId = pickCoworker(coworkers, firstRun?.first_coworker_id)?.id ?? null;
  return projects.map(({ id, name }, index) => {
    const threads = rows.get(id) ?? NO_THREADS;
    const known = before[index];
    const isSame =
      known?.id === id &&
      known.name === name &&
      known.threads === threads &&
      known.newThreadCoworkerId === newThreadCoworkerId;
    return isSame ? known : { id, name, threads, newThreadCoworkerId };
  });
}

/** The one board of the page. */
export const needsYouBoard = createNeedsYouBoard();

/** What `select` takes from the board; the view is drawn again only when that changes. */
export const useNeedsYouBoard = <T>(select: (board: NeedsYouBoard) => T): T =>
  useStoreSelector(needsYouBoard, select);

/** The threads of a project, the latest activity first; null reads none. */
export function useProjectThreads(projectId: string | null): readonly ThreadRow[] {
  const select = useCallback(
    ({ model }: NeedsYouBoard) =>
      model.channelProjects.find(({ id }) => id === projectId)?.threads ?? NO_THREADS,
    [projectId],
  );
  return useNeedsYouBoard(select);
}

const NO_PERMISSIONS: readonly HelperPermission[] = [];

/** What the helpers of a chat ask just now. */
export function useHelperPermissions(chatId: string): readonly HelperPermission[] {
  const select = useCallback(
    ({ helperPermissions }: NeedsYouBoard) => helperPermissions[chatId] ?? NO_PERMISSIONS,
    [chatId],
  );
  return useNeedsYouBoard(select);
}

/** Loads what the board has to tell of sessions that nobody follows. One view does so for the whole page. */
export const useNeedsYouHistories = (): void =>
  useSessionHistories(useSyncExternalStore(needsYouBoard.subscribe, needsYouBoard.getNeeds));
