/*
 * Loads the record tables of one account into the caches and keeps them current from change
 * notices, early rows and new connections. startRecordTables ends the previous run, resets the
 * stores, sets the owner and subscribes. A new store then leads to a load, which ends in finish
 * or, on failure, in retryLater. Module variables hold the release and reread functions of the
 * current run, and a run stops acting on late answers once the store generation has moved on.
 */
import type { RecordRow } from "@mivo/shared/records/local-copy";
import { isOwnedBy, normalizeRecordId, type RecordOwner } from "@mivo/shared/records/owner-scope";
import type { OwnerRecordStore } from "@mivo/shared/records/owner-store";
import { withRecordMeta } from "@mivo/shared/records/record-meta";
import { TABLES, type Table } from "@mivo/shared/records/tables";
import { validateStored } from "@mivo/shared/records/validate";
import { runtimeLacksRecordTools } from "@mivo/shared/runtime/calling/tools-session";
import { createSignal } from "@mivo/shared/stores/signal";
import { createBackoff } from "@mivo/shared/values/backoff";
import { currentRuntime, onRuntimeChange } from "./current-runtime";
import { setStale } from "./loaded";
import { resetReadMarks } from "./read-marks";
import {
  hasDeliveredVersion,
  hasPendingWrite,
  isRemovedHere,
  markChangedDuringWrite,
  noteRecordChange,
  remoteVersionDuringWrite,
} from "./record-bookkeeping";
import { isBeingRead, listCollection, refreshRecord } from "./record-reads";
import {
  onRecordChange,
  onRecordsToolsChange,
  ownerRecordStore,
  type RecordNotice,
  raiseStoreGeneration,
  setRecordsOwner,
  storeGeneration,
} from "./record-session";
import { findChat, mergeRecordPage, type RecordsError, recordsErrorStore } from "./records";
import { resetAppStores } from "./reset";
import { markLiveRecordsShown } from "./saved-records";

const MAX_RETRIES = 3;
const FIRST_RETRY_MS = 1000;
/**
 * Not reached with three retries, which wait 1, 2 and 4 seconds.
 */
const LONGEST_RETRY_MS = 30_000;
/** Pages of records may come faster than each could be drawn. */
const EARLY_REST_MS = 300;

let restartSession = () => {};

/** How the app root starts its Runtime session anew. */
export function setSessionRestartHandler(restart: () => void): void {
  restartSession = restart;
}

export const requestSessionRestart = (): void => restartSession();

const earlyRows = createSignal<[rows: readonly RecordRow[]]>();

/** Hears of records that arrive ahead of the end of a long first sync. */
export const onEarlyRows = earlyRows.subscribe;
export const announceEarlyRows = earlyRows.emit;

const EARLY_TABLES: readonly Table[] = ["coworkers", "chats", "first_run", "settings"];

/** Shows the account's rows among these that the first screen needs; false when there are none. */
export function applyEarlyRows(owner: RecordOwner, rows: readonly RecordRow[]): boolean {
  const records = rows.flatMap(({ collection, id: storedId, value, version, created_at }) => {
    const table = EARLY_TABLES.find((name) => name === collection);
    if (!table || !isOwnedBy(value, owner)) return [];
    const id = normalizeRecordId(table, storedId);
    // Without an earlier write or notice the remote version is NaN, the comparison is false and
    // the row goes on to validation. After a notice of version 5, a row of version 4 is left out.
    const record = version < remoteVersionDuringWrite(table, id) ? null : validateStored(table, id, value);
    return record ? [withRecordMeta(record, created_at, version)] : [];
  });
  mergeRecordPage(records);
  return records.length > 0;
}

/** Checks the account's rows while others are on their way, so that all can be shown at once when the last is there. */
function checkAhead(owner: RecordOwner, rows: readonly RecordRow[]): void {
  for (const { collection, id, value } of rows) {
    const table = TABLES.find((name) => name === collection);
    // The result is dropped: nothing enters the cache here, and the rows stay queued in the
    // caller.
    if (table && isOwnedBy(value, owner)) validateStored(table, normalizeRecordId(table, id), value);
  }
}

const showError = (error: RecordsError | null) => recordsErrorStore.set(error);
const invalid = (details: string | undefined): RecordsError => ({
  code: "invalid",
  ...(details !== undefined && { details }),
});

/** Brings one record of the cache up to date. */
export async function rereadRecord(table: Table, id: string): Promise<void> {
  const store = ownerRecordStore();
  if (store) await refreshRecord(store, table, id);
}

export async function refreshChatBinding(chatId: string): Promise<void> {
  // Reads again only when the chat is cached under exactly this id; otherwise no request is made.
  if (findChat(chatId)?.id === chatId) await rereadRecord("chats", chatId);
}

async function applyNotice(store: OwnerRecordStore, notice: RecordNotice): Promise<void> {
  const { table, version } = notice;
  const id = normalizeRecordId(table, notice.id);
  // With version 5 delivered, notices of 4 or 5 are dropped and 6 goes on. A removal is dropped
  // only if the page removed the record itself.
  if (version > 0 ? hasDeliveredVersion(table, id, version) : isRemovedHere(table, id)) return;
  // Has to come before the choice below. A read under way compares the change count when its
  // answer arrives and asks again if needed, so no second read is started for it; a write in
  // flight is marked instead, so that its end can call for a read.
  noteRecordChange(table, id, version);
  if (hasPendingWrite(table, id)) markChangedDuringWrite(table, id);
  else if (!isBeingRead(store, table, id)) await refreshRecord(store, table, id);
}

let releaseLoader = () => {};
let rereadAll = () => {};

/** Reads every collection again, after the person asked for it. */
export const rereadRecordTables = (): void => rereadAll();

/** Fills the caches with the account's records and keeps them up to date until the returned function is called. */
export function startRecordTables(owner: RecordOwner): () => void {
  releaseLoader();
  resetAppStores();
  setRecordsOwner(owner);
  // Taken after the earlier run was released, since that raises the generation; taken before,
  // isLive would be false from the start.
  const generation = storeGeneration();
  const isLive = () => generation === storeGeneration();

  // The store that followTools last began to load. It keeps a repeated signal from loading the
  // same store twice, and lets retryLater ignore failures of a store since replaced.
  let loaded: OwnerRecordStore | null = null;
  /** The store whose load failed and is about to be repeated. */
  let retried: OwnerRecordStore | null = null;
  let retries = 0;
  const backoff = createBackoff(FIRST_RETRY_MS, LONGEST_RETRY_MS);
  let timer: ReturnType<typeof setTimeout> | undefined;
  // Notices heard while there was no store; finish applies them after the next complete load.
  const waiting: RecordNotice[] = [];
  /** What came ahead and is not shown yet: it will be with what comes next, or with the full listing. */
  const early: RecordRow[] = [];
  let restsUntil = 0;

  async function load(
    store: OwnerRecordStore,
    onFailure: (store: OwnerRecordStore, diagnostic: string | undefined) => void,
  ): Promise<void> {
    // One failed table fails the load, though tables that did arrive stay in the cache. If none
    // failed but one was dropped, neither branch runs, because the page has turned to another
    // store or generation.
    const outcomes = await Promise.all(TABLES.map((table) => listCollection(store, table)));
    if (!isLive()) return;
    const failed = outcomes.find((outcome) => outcome.state === "failed");
    if (failed) onFailure(store, failed.diagnostic);
    else if (outcomes.every(({ state }) => state === "loaded")) finish(store);
  }

  function stopRetrying(): void {
    clearTimeout(timer);
    retries = 0;
    backoff.reset();
    retried = null;
  }

  function finish(store: OwnerRecordStore): void {
    stopRetrying();
    showError(null);
    // For a store that has been replaced, the notices stay queued until the load of the current
    // one finishes.
    if (store !== ownerRecordStore()) return;
    for (const notice of waiting.splice(0)) void applyNotice(store, notice);
    if (currentRuntime()) setStale(false);
  }

  async function retryLater(store: OwnerRecordStore, diagnostic: string | undefined): Promise<void> {
    if (store === retried) return;
    const isOutdated = await runtimeLacksRecordTools(currentRuntime()?.connection);
    // Checked again because the run, the store or a planned retry may have changed while the tools
    // were being asked for.
    if (!isLive() || store === retried || store !== loaded) return;
    clearTimeout(timer);
    if (isOutdated) return showError({ code: "outdated" });
    // The count goes from 0 to 3 over three planned retries, so the fourth failure in a row shows
    // its diagnostic.
    if (retries === MAX_RETRIES) return showError(invalid(diagnostic));
    retried = store;
    showError({ code: "reconnecting" });
    // After the restart there are three cases: a different store is loaded by followTools, the
    // same store is loaded again here, and no store at all counts as another failure. The retry
    // count is kept in each, so new sessions that fail too still reach the limit.
    timer = setTimeout(() => {
      requestSessionRestart();
      const current = ownerRecordStore();
      if (current && current !== store) return;
      retried = null;
      if (current) void load(store, retryLater);
      else void retryLater(store, diagnostic);
    }, backoff.next());
    retries += 1;
  }

  function followTools(): void {
    const store = ownerRecordStore();
    if (!store) {
      // During retries the store may be missing for a while; the reconnecting message, or the
      // final error, is not to be overwritten then.
      if (retries === 0) showError({ code: "unavailable" });
      return;
    }
    if (store === loaded) return;
    loaded = store;
    markLiveRecordsShown();
    if (retries === 0) showError(null);
    void load(store, retryLater);
  }

  function followChange(notice: RecordNotice | null): void {
    const store = ownerRecordStore();
    // A change without a notice loads all tables again and shows a failure at once, without
    // retries. Without a store it is ignored, as the next store is loaded in full anyway.
    if (store && notice) void applyNotice(store, notice);
    else if (store) void load(store, (_store, diagnostic) => showError(invalid(diagnostic)));
    else if (notice) waiting.push(notice);
  }

  const subscriptions = [
    onRecordsToolsChange(followTools),
    onRecordChange(followChange),
    onRuntimeChange(() => {
      // Only the loss of the Runtime is handled here; finish lifts the mark once the records have
      // been loaded again.
      if (!currentRuntime()) setStale(true);
    }),
    onEarlyRows((rows) => {
      early.push(...rows);
      if (!isLive()) return;
      // If pages come at 0, 100 and 350 ms, the first is shown at once, the second is only
      // checked, and the third is shown together with the second.
      if (Date.now() < restsUntil) return checkAhead(owner, rows);
      if (applyEarlyRows(owner, early.splice(0))) markLiveRecordsShown();
      restsUntil = Date.now() + EARLY_REST_MS;
    }),
  ];
  rereadAll = () => {
    // Gives the new load its full three retries, and cancels a planned one that would load a
    // second time.
    stopRetrying();
    const store = ownerRecordStore();
    if (!store) return;
    showError(null);
    void load(store, retryLater);
  };

  const release = () => {
    // Releasing twice, or after a newer run has started, does nothing, so an old release cannot
    // tear down its successor.
    if (releaseLoader !== release) return;
    releaseLoader = () => {};
    rereadAll = () => {};
    clearTimeout(timer);
    resetReadMarks();
    for (const unsubscribe of subscriptions) unsubscribe();
    raiseStoreGeneration();
  };
  releaseLoader = release;
  // setRecordsOwner renews the store without announcing a change of tools, so with a connection
  // already in place the first load has to be started here.
  if (ownerRecordStore()) followTools();
  return release;
}
