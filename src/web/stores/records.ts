import type { Chat } from "@mivo/shared/records/chat";
import { MAX_RECORD_BYTES } from "@mivo/shared/records/envelope";
import { DEFAULT_FIRST_RUN, type FirstRun } from "@mivo/shared/records/first-run";
import { LOCAL_RECORD_ID } from "@mivo/shared/records/owner-scope";
import { byAge, type CachedRecord, type RecordMeta } from "@mivo/shared/records/record-meta";
import { DEFAULT_SETTINGS, type Settings } from "@mivo/shared/records/settings";
import { TABLES, type Table } from "@mivo/shared/records/tables";
import type { AppRecord, RecordValue } from "@mivo/shared/records/validate";
import { createExternalStore, type ExternalStore } from "@mivo/shared/stores/external-store";
import { sameElements, structurallyEqual } from "@mivo/shared/values/equality";
import { utf8Length } from "@mivo/shared/values/utf8";
import { useCallback, useSyncExternalStore } from "react";
import { useStore, useStoreSelector } from "../hooks/use-store";
import { withoutOnboardingApply } from "./chats-view";
import { onAppDataReset, runSafely } from "./lifecycle";
import { firstRunKnownStore, markTableLoaded } from "./loaded";
import { memoizeByObject } from "./memo";
import { hasPendingWrite } from "./record-bookkeeping";

// The Runtime's records of the signed-in person, as the page shows them. Only what syncs records writes here.

export interface RecordRow<T extends ListTable = ListTable> extends RecordMeta {
  readonly id: string;
  readonly value: RecordValue<T>;
}

/** The collections that hold any number of records; the two others hold one. */
type ListTable = Exclude<Table, "settings" | "first_run">;
type Rows<T extends ListTable = ListTable> = readonly RecordRow<T>[];

export const projectsStore = createExternalStore<Rows<"projects">>([]);
export const coworkersStore = createExternalStore<Rows<"coworkers">>([]);
export const chatsStore = createExternalStore<Rows<"chats">>([]);
export const threadsStore = createExternalStore<Rows<"threads">>([]);
export const memorySuggestionsStore = createExternalStore<Rows<"memory_suggestions">>([]);
/** The person's own trained tasks, not those of a project. */
export const trainedTasksStore = createExternalStore<Rows<"trained_tasks">>([]);
export const hardLimitsStore = createExternalStore<Rows<"hard_limits">>([]);
export const draftsStore = createExternalStore<Rows<"drafts">>([]);
export const userTasksStore = createExternalStore<Rows<"user_tasks">>([]);
export const settingsStore = createExternalStore<Settings | null>(null);
export const firstRunStore = createExternalStore<FirstRun | null>(null);

export const settingsLoadedStore = createExternalStore(false);
/** A first-run record came ahead of the full listing. */
export const firstRunMergedStore = createExternalStore(false);

export interface RecordsError {
  readonly code: "reconnecting" | "outdated" | "unavailable" | "invalid";
  readonly details?: string;
}
/** The collections of which this version cannot read everything. */
export const unreadableStore = createExternalStore<ReadonlySet<Table>>(new Set());

/** Why the last load or write of records failed. */
export const recordsErrorStore = createExternalStore<RecordsError | null>(null);

export const RECORD_STORES: { readonly [T in ListTable]: ExternalStore<Rows<T>> } = {
  projects: projectsStore,
  coworkers: coworkersStore,
  chats: chatsStore,
  threads: threadsStore,
  memory_suggestions: memorySuggestionsStore,
  trained_tasks: trainedTasksStore,
  hard_limits: hardLimitsStore,
  drafts: draftsStore,
  user_tasks: userTasksStore,
};

/** The collection's cache, for code that treats all collections alike. */
const storeOf = (collection: ListTable): ExternalStore<Rows> =>
  RECORD_STORES[collection] as unknown as ExternalStore<Rows>;

onAppDataReset(clearRecordCaches);

// Writers

/** Whether the cache shows the record: tasks of projects and the browser limit have their own places. */
function isListed(record: AppRecord): boolean {
  if (record.table === "trained_tasks") return record.value.project_id === null;
  if (record.table === "hard_limits") return record.value.kind !== "no_browser";
  return true;
}

function rowOf({ id, value, created_at, record_version }: CachedRecord): RecordRow {
  return {
    id,
    value: value as RecordValue<ListTable>,
    ...(created_at !== undefined && { created_at }),
    ...(record_version !== undefined && { record_version }),
  };
}

const rowsOf = (collection: ListTable, records: readonly CachedRecord[]): Rows =>
  records.filter((record) => record.table === collection && isListed(record)).map(rowOf);

/** Keeps the rows, and if it can the list itself, that hold the same data as before. */
function setRows(collection: ListTable, next: Rows): void {
  const store = storeOf(collection);
  const current = store.getSnapshot();
  const byId = new Map(current.map((row) => [row.id, row]));
  const rows = next.map((row) => {
    const known = byId.get(row.id);
    return known && structurallyEqual(known, row) ? known : row;
  });
  if (!sameElements(rows, current)) store.set(rows);
}

function setIfChanged<T>(store: ExternalStore<T>, value: T): void {
  if (!structurallyEqual(store.getSnapshot(), value)) store.set(value);
}

function setSettings(value: Settings | null): void {
  setIfChanged(settingsStore, value);
  setIfChanged(settingsLoadedStore, true);
}

function setFirstRun(value: FirstRun | null): void {
  setIfChanged(firstRunStore, value);
  setIfChanged(firstRunKnownStore, true);
}

const isOf =
  <T extends Table>(collection: T) =>
  (record: CachedRecord): record is Extract<CachedRecord, { readonly table: T }> =>
    record.table === collection;

/** Takes over a full listing. Records that the page is writing stay as they are. */
export function replaceCollection(collection: Table, records: readonly CachedRecord[]): void {
  if (collection === "settings" || collection === "first_run") {
    if (hasPendingWrite(collection, LOCAL_RECORD_ID)) return;
    if (collection === "settings") setSettings(records.findLast(isOf("settings"))?.value ?? null);
    else setFirstRun(records.findLast(isOf("first_run"))?.value ?? null);
    return;
  }
  const isPending = ({ id }: RecordRow) => hasPendingWrite(collection, id);
  const kept = storeOf(collection).getSnapshot().filter(isPending);
  const listed = rowsOf(collection, records).filter((row) => !isPending(row));
  setRows(collection, [...listed, ...kept]);
}

/** Takes over coworkers, chats, settings and the first run ahead of the full listing; drops nothing. */
export function mergeRecordPage(records: readonly CachedRecord[]): void {
  for (const collection of ["coworkers", "chats"] as const) {
    const rows = rowsOf(collection, records);
    if (rows.length === 0) continue;
    const merged = new Map(
      storeOf(collection)
        .getSnapshot()
        .map((row) => [row.id, row]),
    );
    for (const row of rows) if (!hasPendingWrite(collection, row.id)) merged.set(row.id, row);
    setRows(collection, [...merged.values()]);
  }
  if (records.some(isOf("settings"))) replaceCollection("settings", records);
  const firstRun = records.find(isOf("first_run"));
  if (firstRun && !hasPendingWrite("first_run", LOCAL_RECORD_ID)) {
    putCachedRecord(firstRun);
    setIfChanged(firstRunMergedStore, true);
  }
}

/** Puts one record into its cache, at the end; one that the cache no longer shows leaves it. */
export function putCachedRecord(record: CachedRecord): void {
  if (record.table === "settings") setSettings(record.value);
  else if (record.table === "first_run") setFirstRun(record.value);
  else if (isListed(record)) upsertCachedRow(record.table, record);
  else removeCachedRecord(record.table, record.id);
}

function upsertCachedRow(collection: ListTable, record: CachedRecord): void {
  const store = storeOf(collection);
  const rows = store.getSnapshot();
  const known = rows.find(({ id }) => id === record.id);
  const row = rowOf({ ...record, created_at: record.created_at ?? known?.created_at });
  if (!structurallyEqual(known, row)) store.set([...rows.filter((other) => other !== known), row]);
}

export function putCachedRecords(records: readonly CachedRecord[]): void {
  for (const record of records) putCachedRecord(record);
}

export function removeCachedRecord(collection: Table, id: string): void {
  if (collection === "settings" || collection === "first_run") {
    if (id === LOCAL_RECORD_ID)
      setIfChanged<unknown>(collection === "settings" ? settingsStore : firstRunStore, null);
    return;
  }
  const rows = storeOf(collection).getSnapshot();
  const rest = rows.filter((row) => row.id !== id);
  if (rest.length !== rows.length) storeOf(collection).set(rest);
}

export function clearRecordCaches(): void {
  const clear = <T>(store: ExternalStore<T>, empty: T) =>
    runSafely(() => setIfChanged(store, empty), "stores.reset");
  for (const collection of Object.keys(RECORD_STORES) as ListTable[]) clear(storeOf(collection), []);
  clear(settingsStore, null);
  clear(firstRunStore, null);
  for (const flag of [firstRunKnownStore, firstRunMergedStore, settingsLoadedStore]) clear(flag, false);
  clear(recordsErrorStore, null);
  clear(unreadableStore, new Set());
}

/** Fills the caches for screens that are shown without a Runtime. */
export function loadPreviewRecords(preview: {
  readonly projects: Rows<"projects">;
  readonly coworkers: Rows<"coworkers">;
  readonly chats: Rows<"chats">;
}): void {
  projectsStore.set(preview.projects);
  coworkersStore.set(preview.coworkers);
  chatsStore.set(preview.chats);
  setFirstRun({ ...DEFAULT_FIRST_RUN, step: "done" });
  settingsStore.set(DEFAULT_SETTINGS);
  recordsErrorStore.set(null);
  for (const table of TABLES) markTableLoaded(table);
}

// Readers

/** The oldest first. A cache moves what changes to its end, which would have it jump on screen. */
const inOrderOfAge = memoizeByObject((rows: Rows): Rows => rows.toSorted(byAge)) as <T extends ListTable>(
  rows: Rows<T>,
) => Rows<T>;

export const getProjects = () => inOrderOfAge(projectsStore.getSnapshot());
export const getCoworkers = () => inOrderOfAge(coworkersStore.getSnapshot());
export const getChats = chatsStore.getSnapshot;
export const getThreads = threadsStore.getSnapshot;
export const getTrainedTasks = trainedTasksStore.getSnapshot;
export const getHardLimits = hardLimitsStore.getSnapshot;
export const getDrafts = draftsStore.getSnapshot;

type Id = string | null | undefined;
export const findProject = (id: Id) => projectsStore.getSnapshot().find((project) => project.id === id);
export const findCoworker = (id: Id) => coworkersStore.getSnapshot().find((coworker) => coworker.id === id);
export const findThread = (id: Id) => getThreads().find((thread) => thread.id === id);
export const findHardLimit = (id: Id) => getHardLimits().find((limit) => limit.id === id);

export const subscribeChats = chatsStore.subscribe;
export const subscribeHardLimits = hardLimitsStore.subscribe;

export const useProjects = () => inOrderOfAge(useStore(projectsStore));
export const useCoworkers = () => inOrderOfAge(useStore(coworkersStore));
export const useChats = () => useStore(chatsStore);
export const useThreads = () => useStore(threadsStore);
export const useMemorySuggestions = () => useStore(memorySuggestionsStore);
export const useTrainedTasks = () => useStore(trainedTasksStore);
export const useHardLimits = () => useStore(hardLimitsStore);

export const getSettings = (): Settings => settingsStore.getSnapshot() ?? DEFAULT_SETTINGS;
export const useSettings = (): Settings => useStore(settingsStore) ?? DEFAULT_SETTINGS;
export const useSettingsLoaded = () => useStore(settingsLoadedStore);

/** Null until there is a record, where the view's reader gives the first step. */
export const getFirstRun = firstRunStore.getSnapshot;
export const useFirstRun = (): FirstRun => useStore(firstRunStore) ?? DEFAULT_FIRST_RUN;
export const useFirstRunKnown = () => useStore(firstRunKnownStore);
export const useFirstRunMerged = () => useStore(firstRunMergedStore);

export const useRecordsError = () => useStore(recordsErrorStore);

export const getChatsView = () => withoutOnboardingApply(getChats());

/** The chats without the state of their proposal cards, which changes often and concerns few views. */
export const useChatsView = () => useSyncExternalStore(subscribeChats, getChatsView);

/** What `project` takes from the value of one chat; undefined for a chat that is not there. */
export function useChatValue<T>(id: string, project: (chat: Chat) => T): T | undefined {
  const select = useCallback(
    (chats: Rows<"chats">) => {
      const chat = chats.find((row) => row.id === id);
      return chat && project(chat.value);
    },
    [id, project],
  );
  return useStoreSelector(chatsStore, select);
}

let chatIndex: {
  readonly chats: Rows<"chats">;
  readonly bySession: ReadonlyMap<string, RecordRow<"chats">>;
} = { chats: [], bySession: new Map() };

/** The chat with this id, or the one that this session belongs to. */
export function findChat(id: string): RecordRow<"chats"> | undefined {
  const chats = getChats();
  if (chatIndex.chats !== chats) {
    const sessions = chats.flatMap((chat) =>
      chat.value.session_ids.map((session): [string, RecordRow<"chats">] => [session, chat]),
    );
    const ids = chats.map((chat): [string, RecordRow<"chats">] => [chat.id, chat]);
    chatIndex = { chats, bySession: new Map([...sessions, ...ids]) };
  }
  return chatIndex.bySession.get(id);
}

/** The session in which the chat goes on, by the chat's id or that of any of its sessions. */
export const activeSessionOf = (id: string): string => findChat(id)?.value.active_session_id ?? id;

/** Kept free in a chat's record for what the Runtime adds to it. */
const RECORD_RESERVE_BYTES = 16_384;

/** Whether the value may be stored and leaves so many bytes of the record free. */
export const fitsRecordSize = (value: unknown, reserve = RECORD_RESERVE_BYTES): boolean =>
  utf8Length(JSON.stringify(value)) + reserve <= MAX_RECORD_BYTES;
