import type { LocalRecordsCopy, RecordRow } from "@mivo/shared/records/local-copy";
import type { RuntimeCaller, RuntimeCallFailure, RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { LISTING_START, type SyncPage, syncTools } from "@mivo/shared/runtime/protocol/tools/sync";
import { utf8Length } from "@mivo/shared/values/utf8";
import { startStartupSpan } from "../telemetry/traces";
import { keepNewerRow, recordRowKey } from "./record-rows";
import { type AskCopy, createRecordsMirror } from "./records-mirror";

const FIRST_PAGE_SIZE = 100;

const CANCELLED: RuntimeCallFailure = {
  ok: false,
  error: { code: "runtime_unreachable", message: "The Runtime request was cancelled" },
};

/** What one page of a sync changed. */
export interface SyncedChange {
  readonly sessions: readonly SessionStatus[];
  readonly deletedSessions: readonly string[];
  /** The Runtime has another store than before, and everything known of the old one is void. */
  readonly isReplaced: boolean;
  readonly hasNewRecords: boolean;
}

interface SyncRun {
  readonly isCurrent: () => boolean;
  readonly onApplied: (change: SyncedChange) => void;
  readonly signal?: AbortSignal | undefined;
  /** The first page is fetched meanwhile, but nothing is changed unless this turns out true. */
  readonly gate?: Promise<boolean>;
}

/** Something that this page wrote or read by itself, and how late that was. */
interface OwnRow {
  readonly row: RecordRow;
  readonly order: number;
}

/** The pages of a full listing, until it is complete. */
interface Listing {
  readonly rows: Map<string, OwnRow>;
  readonly statuses: Map<string, SessionStatus>;
}

/** All records and session statuses of the Runtime, brought up to date by what changed since the last time. */
export function createRecordsSync(
  askCopy: AskCopy | null,
  onEarlyRows: (rows: readonly RecordRow[]) => void,
) {
  let records = new Map<string, RecordRow>();
  let sessions = new Map<string, SessionStatus>();
  const mirror = createRecordsMirror(askCopy);
  let restoredSyncTime: number | null = null;
  let storeId: string | null = null;
  let cursor: number | null = null;
  let failure: RuntimeCallFailure | null = null;
  let hasListed = false;
  let latestRun = Promise.resolve();
  let order = 0;
  const ownRows = new Map<string, OwnRow>();
  const ownStatuses = new Map<string, SessionStatus>();

  function forgetOwnWrites(): void {
    ownRows.clear();
    ownStatuses.clear();
  }

  function record(row: RecordRow): void {
    order += 1;
    const kept = keepNewerRow(records, row);
    const key = recordRowKey(row);
    if (row.version >= (ownRows.get(key)?.row.version ?? 0)) ownRows.set(key, { row, order });
    mirror.putRecord(kept);
  }

  function status(next: SessionStatus): void {
    sessions.set(next.session_id, next);
    ownStatuses.set(next.session_id, next);
    mirror.putStatus(next);
  }

  /** Replaces everything with a full listing, in which what this page did meanwhile may be missing. */
  function takeListing({ rows: listed, statuses }: Listing): string[] {
    const gone = [...sessions.keys()].filter((id) => !statuses.has(id) && !ownStatuses.has(id));
    records = new Map([...listed].map(([key, { row }]) => [key, row]));
    for (const [key, own] of ownRows) {
      const other = listed.get(key);
      const isRemovedSince = own.row.value === null && other !== undefined && own.order > other.order;
      if (isRemovedSince)
        records.set(key, { ...own.row, version: Math.max(own.row.version, other.row.version) });
      else keepNewerRow(records, own.row);
    }
    sessions = statuses;
    return gone;
  }

  /** Takes in what a page tells. The pages of a listing change nothing before its last one. */
  function takePage(page: SyncPage, askedAt: number, listing: Listing | null, deleted: Set<string>): void {
    for (const id of page.deleted_sessions) deleted.add(id);
    if (listing) {
      for (const row of page.records) listing.rows.set(recordRowKey(row), { row, order: askedAt });
      for (const session of page.sessions) listing.statuses.set(session.session_id, session);
      if (page.next !== null) return;
      for (const id of takeListing(listing)) deleted.add(id);
    } else {
      for (const row of page.records) keepNewerRow(records, row);
      for (const session of page.sessions) sessions.set(session.session_id, session);
    }
    for (const [id, own] of ownStatuses) sessions.set(id, own);
    for (const id of deleted) sessions.delete(id);
  }

  async function runSync(
    tools: RuntimeCaller,
    { isCurrent, onApplied, gate }: SyncRun,
    signal: AbortSignal,
  ): Promise<RuntimeCallResult<SyncPage>> {
    const ask = (since: number | null, after: string | null) => ({
      askedAt: order,
      endSpan: startStartupSpan("sync_page"),
      answer: tools.call(
        syncTools.sync,
        // The Runtime knows best how much it can give at once, whichever version it is.
        after === null ? { since, limit: FIRST_PAGE_SIZE } : { since, after },
        // Nobody may need the answer.
        { signal, deferRefusalReport: gate !== undefined || after === LISTING_START },
      ),
    });
    const isOver = () => signal.aborted || !isCurrent();

    // What this page did before belongs to the past: a listing from now on knows of it.
    forgetOwnWrites();
    let usesMirror = mirror.isUsed();
    let since = usesMirror ? mirror.cursorFor(storeId) : cursor;
    let request = ask(since, null);
    // The first page is a short one, for the first screen. A long listing is on its way before that is drawn.
    let rest = since === null ? ask(null, LISTING_START) : null;
    if (gate && !(await gate)) return CANCELLED;
    let listing: Listing | null = null;
    const deleted = new Set<string>();

    while (true) {
      const result = await request.answer;
      request.endSpan?.(signal.aborted ? "cancelled" : result.ok ? "ok" : "error", () => pageSize(result));
      if (signal.aborted) return CANCELLED;
      if (!isCurrent()) return result;
      if (!result.ok) {
        result.report?.();
        failure = result;
        return result;
      }
      const page = result.data;
      const isReplaced = storeId !== null && storeId !== page.store_id;
      if (isReplaced) {
        const known = [...sessions.keys()];
        records.clear();
        sessions.clear();
        forgetOwnWrites();
        onApplied({ sessions: [], deletedSessions: known, isReplaced, hasNewRecords: true });
      }
      if (usesMirror) {
        usesMirror = await mirror.turnTo(page.store_id);
        if (isOver()) return result;
      }
      storeId = page.store_id;
      if (isReplaced) {
        cursor = null;
        listing = null;
        deleted.clear();
        since = null;
        request = ask(since, null);
        continue;
      }

      if (page.reset) {
        listing = { rows: new Map(), statuses: new Map() };
        deleted.clear();
      }
      const { askedAt } = request;
      const isLast = page.next === null;
      // The Runtime makes the next page while this one is read in.
      if (!isLast) request = rest ?? ask(since, page.next);
      rest = null;
      takePage(page, askedAt, listing, deleted);
      if (usesMirror) {
        usesMirror = await mirror.savePage(pageToSave(page, listing !== null, deleted), listing !== null);
        if (isOver()) return result;
      }
      if (listing && !isLast) {
        onEarlyRows(page.records.map((row) => newerOf(records.get(recordRowKey(row)), row)));
        continue;
      }
      onApplied({
        sessions: listing
          ? [...sessions.values()]
          : page.sessions.flatMap(({ session_id }) => sessions.get(session_id) ?? []),
        deletedSessions: [...deleted],
        isReplaced: false,
        hasNewRecords: listing !== null || page.records.length > 0,
      });
      if (!isLast) continue;
      cursor = page.cursor;
      failure = null;
      hasListed = listing !== null;
      forgetOwnWrites();
      return result;
    }
  }

  /** The page with what is known by now; the last one of a full listing stands for all of it. */
  function pageToSave(page: SyncPage, isListing: boolean, deleted: ReadonlySet<string>): SyncPage {
    const known = new Map(page.sessions.map((session) => [session.session_id, session]));
    const complete = (status: SessionStatus): SyncPage["sessions"][number] => ({
      last_seq: 0,
      truncated_through: null,
      ended_at: null,
      ...known.get(status.session_id),
      ...status,
    });
    if (isListing && page.next === null)
      return {
        ...page,
        records: [...records.values()],
        sessions: [...sessions.values()].map(complete),
        deleted_sessions: [...deleted],
      };
    if (isListing) return page;
    return {
      ...page,
      records: page.records.map((row) => records.get(recordRowKey(row)) ?? row),
      sessions: page.sessions.flatMap(({ session_id }) => {
        const session = sessions.get(session_id);
        return session ? [complete(session)] : [];
      }),
    };
  }

  const copy: LocalRecordsCopy = {
    ready: mirror.ready,
    failure: () => failure,
    list: (collection) =>
      [...records.values()].filter((row) => row.collection === collection && row.value !== null),
    versionOf(collection, id) {
      const row = records.get(recordRowKey({ collection, id }));
      return row && row.value !== null ? row.version : 0;
    },
    record,
  };

  return {
    ...copy,
    status,
    rows: (): readonly RecordRow[] => [...records.values()],
    statuses: (): readonly SessionStatus[] => [...sessions.values()],
    /** Whether the last sync read everything anew, and so the status of every session. */
    hasListed: () => hasListed,
    hasSnapshot: mirror.hasCursor,
    hasSavedRecords: mirror.hasSavedRecords,
    canBrowseSavedRecords: mirror.canBrowse,
    /** When the copy that the page started with was up to date. */
    restoredSyncTime: () => restoredSyncTime,

    /** Takes over what the host kept, once, before anything else. */
    async restore(): Promise<void> {
      const snapshot = await mirror.restore();
      if (!snapshot) return;
      storeId = snapshot.store_id;
      cursor = snapshot.cursor;
      restoredSyncTime = snapshot.synced_at ?? null;
      for (const row of snapshot.records) keepNewerRow(records, row);
      for (const session of snapshot.sessions)
        if (!sessions.has(session.session_id)) sessions.set(session.session_id, session);
    },

    /** Brings everything up to date, one run after another. One that is not wanted any more changes nothing further. */
    async sync(tools: RuntimeCaller, run: SyncRun): Promise<RuntimeCallResult<SyncPage>> {
      const earlier = latestRun;
      let end = () => {};
      latestRun = new Promise((resolve) => {
        end = resolve;
      });
      await earlier;
      // Ends a page that was asked for ahead of time.
      const ended = new AbortController();
      const signal = run.signal ? AbortSignal.any([run.signal, ended.signal]) : ended.signal;
      try {
        return await runSync(tools, run, signal);
      } finally {
        ended.abort();
        end();
      }
    },
  };
}

function pageSize(result: RuntimeCallResult<SyncPage>) {
  if (!result.ok) return {};
  const { records, sessions, deleted_sessions } = result.data;
  return {
    row_count: records.length + sessions.length + deleted_sessions.length,
    byte_count: utf8Length(JSON.stringify(result.data)),
  };
}

const newerOf = (known: RecordRow | undefined, row: RecordRow): RecordRow =>
  known && known.version > row.version ? known : row;
