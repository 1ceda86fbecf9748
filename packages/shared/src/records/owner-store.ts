import type { RuntimeErrorData } from "../runtime/errors";
import { invalidRecordPaths, reportInvalidRecord } from "./invalid-record";
import type { FirstRunUpdate, RecordFields } from "./merge";
import { createOwnerReads } from "./owner-reads";
import {
  LOCAL_RECORD_ID,
  normalizeRecordId,
  ownerScopedKey,
  type RecordOwner,
  recordOwner,
} from "./owner-scope";
import {
  firstRunChange,
  type Merged,
  type RecordChange,
  renameChange,
  saveChange,
  type WriteOperation,
} from "./record-change";
import { type ConflictExit, trackConflict } from "./record-conflict";
import { type CachedRecord, withRecordMeta } from "./record-meta";
import type { Table } from "./tables";
import {
  classifyWriteFailure,
  deleteRecordWithRetry,
  RECORD_RETRY_LIMIT,
  type ReadMark,
  type RecordGuard,
  type RecordsTools,
  readRecordForWrite,
  type StoredRecord,
  waitBeforeRelayRetry,
} from "./tools";
import { type AppRecord, type RecordValue, validateRecord } from "./validate";

export interface SaveOptions {
  readonly operation?: WriteOperation;
  readonly readMark?: ReadMark;
  /** Further records that must not have changed. */
  readonly guards?: readonly RecordGuard[];
}

export type WriteResult =
  | {
      readonly ok: true;
      /** What the caches show now; none when the write does not matter any more. */
      readonly records: readonly CachedRecord[];
      readonly version?: number;
      /** The chat of a mark was gone. */
      readonly deleted?: true;
    }
  | {
      readonly ok: false;
      readonly error: "invalid" | "forbidden" | "binding_conflict";
      /** The fields at fault, where they are known. */
      readonly keys?: readonly string[];
    };

interface Known {
  readonly record: AppRecord;
  readonly version: number;
}

export type OwnerRecordStore = ReturnType<typeof createOwnerRecordStore>;

const DROPPED: WriteResult = { ok: true, records: [] };
const INVALID = { ok: false, error: "invalid" } as const;

/** The value as it comes back from the Runtime, so that it compares equal to what is read later. */
const asStored = <T>(value: T): T => JSON.parse(JSON.stringify(value));

/**
 * The records of one account. Every value is written under that account and on the version it was made from; when
 * others were faster, both changes are merged and the write is tried again, a few times.
 *
 * `promotionEpoch` gives a number while these tools and this account are the current ones.
 */
export function createOwnerRecordStore(
  tools: RecordsTools,
  account: RecordOwner | null,
  promotionEpoch: () => number | null,
) {
  let owner = account && recordOwner(account);
  // A write or read that began before its record was dropped, or before another account was selected, is over.
  let generation = 0;
  let selectedAt = 0;
  const resets = new Map<string, number>();
  const knownRecords = new Map<string, Known>();
  /** Versions of stored rows that break their schema. */
  const rejected = new Map<string, number>();
  const reported = new Map<string, number>();

  const keyOf = (collection: Table, storageId: string) => `${collection}\0${storageId}`;

  function liveSince(key: string): () => boolean {
    const startedAt = generation;
    return () => startedAt >= selectedAt && startedAt >= (resets.get(key) ?? 0);
  }

  function reset(key: string): void {
    generation += 1;
    resets.set(key, generation);
    knownRecords.delete(key);
    rejected.delete(key);
  }

  function select(next: RecordOwner | null): void {
    owner = next && recordOwner(next);
    generation += 1;
    selectedAt = generation;
    resets.clear();
    knownRecords.clear();
    rejected.clear();
  }

  /** Checks a stored row; what is known may be newer than an answer that was long under way. */
  function accept(collection: Table, row: StoredRecord): CachedRecord | null {
    const key = keyOf(collection, row.id);
    if (row.version <= (rejected.get(key) ?? 0)) return null;
    const known = knownRecords.get(key);
    if (known && known.version > row.version)
      return withRecordMeta(known.record, row.created_at, known.version);
    const id = normalizeRecordId(collection, row.id);
    const record = validateRecord(collection, id, row.value);
    if (!record) {
      knownRecords.delete(key);
      rejected.set(key, row.version);
      if (reported.get(key) !== row.version) reportInvalidRecord(collection, id, row.value);
      reported.set(key, row.version);
      return null;
    }
    rejected.delete(key);
    knownRecords.set(key, { record, version: row.version });
    return withRecordMeta(record, row.created_at, row.version);
  }

  const reads = createOwnerReads(
    tools,
    () => {
      const startedAt = generation;
      const epoch = promotionEpoch();
      return {
        owner,
        selected: () => startedAt >= selectedAt,
        live: (collection, storageId) =>
          startedAt >= selectedAt && startedAt >= (resets.get(keyOf(collection, storageId)) ?? 0),
        canPromote: () => epoch !== null && promotionEpoch() === epoch,
      };
    },
    accept,
  );

  /** Drafts belong to one writer at a time, and the latest words win. */
  async function putDraft(record: AppRecord, isLive: () => boolean, by: RecordOwner): Promise<WriteResult> {
    const stored = await readRecordForWrite(tools, "drafts", record.id, by, "draft-write");
    if (!isLive()) return DROPPED;
    if (stored === "refused") return { ...INVALID, keys: ["user_id", "organization_id"] };
    if ("failed" in stored) return { ...INVALID, keys: ["(stored row)"] };
    const result = await tools.put("drafts", record.id, record.value);
    if (!result.ok) return INVALID;
    const { version, created_at } = result.data;
    return { ok: true, records: [withRecordMeta(record, created_at, version)], version };
  }

  async function write(
    collection: Table,
    id: string,
    makeChange: (by: RecordOwner) => RecordChange,
    { operation = "save", readMark, guards }: SaveOptions,
  ): Promise<WriteResult> {
    if (!owner) return { ...INVALID, keys: ["(no account)"] };
    if (readMark?.signal.aborted) return INVALID;
    const by = owner;
    const storageId = ownerScopedKey(collection, id, by);
    const key = keyOf(collection, storageId);
    const isCurrent = liveSince(key);
    const isLive = () => isCurrent() && readMark?.signal.aborted !== true;
    const change = makeChange(by);

    /** What the next attempt writes, with the account's name on it. */
    const stamp = (value: RecordFields) => validateRecord(collection, id, asStored({ ...value, ...by }));
    const shown = ({ record, version }: Known, created_at?: number): WriteResult => ({
      ok: true,
      records: [withRecordMeta(record, created_at, version)],
      version,
    });

    const conflict = trackConflict("runtime.records_put", collection, operation);
    function fail(
      exit: ConflictExit,
      result: WriteResult = INVALID,
      endedBy?: RuntimeErrorData,
    ): WriteResult {
      conflict.report(exit, endedBy);
      return isCurrent() ? result : DROPPED;
    }
    const failMerge = (exit: ConflictExit) =>
      fail(exit, exit === "binding-conflict" ? { ok: false, error: "binding_conflict" } : INVALID);

    const known = knownRecords.get(key);
    const first: Merged = change.start(known?.record.value);
    if ("exit" in first) return failMerge(first.exit);
    if ("settled" in first && known) return shown(known);
    const firstValue = "write" in first ? first.write : first.settled;
    const firstRecord = stamp(firstValue);
    if (!firstRecord) {
      reportInvalidRecord(collection, id, firstValue);
      return { ...INVALID, keys: invalidRecordPaths(collection, id, firstValue) };
    }
    if (firstRecord.table === "drafts") {
      const result = await putDraft(firstRecord, isLive, by);
      return isCurrent() ? result : DROPPED;
    }

    let record: AppRecord = firstRecord;
    let expected = known?.version ?? 0;
    const mark = operation === "thread-read" ? readMark : undefined;
    const conditions = {
      ...(mark && { call: { signal: mark.signal } }),
      ...(guards && {
        guards: guards.map((guard) => ({ ...guard, id: ownerScopedKey(guard.collection, guard.id, by) })),
      }),
    };
    let relayWaits = 0;
    for (let attempt = 0; attempt <= RECORD_RETRY_LIMIT; attempt++) {
      if (!isLive()) return fail("reset");
      if (rejected.has(key)) return fail("rejected-row");
      const put = { if_version: expected, ...conditions };
      const result = await tools.put(collection, storageId, record.value, put);
      if (result.ok) {
        const { version, created_at } = result.data;
        const written = { record, version };
        if (!isCurrent()) return DROPPED;
        if (version > (rejected.get(key) ?? 0) && version >= (knownRecords.get(key)?.version ?? 0))
          knownRecords.set(key, written);
        return shown(written, created_at);
      }

      const failure = classifyWriteFailure(result, guards);
      if (failure.guardConflict) return fail("write-refused", INVALID, failure.error);
      if (failure.conflict) conflict.note(failure.cause, expected, failure.currentVersion);
      if (!isLive()) return fail("reset");
      const isMark = operation === "thread-read" || operation === "result-seen";
      if (collection === "chats" && isMark && failure.conflict && failure.currentVersion === 0) {
        reset(key);
        tools.forget(collection, storageId, expected);
        return { ok: true, records: [], deleted: true };
      }
      if (!failure.conflict) {
        const { relayRetry } = failure;
        const mayRetry =
          operation === "thread-read" &&
          relayRetry !== null &&
          (await waitBeforeRelayRetry(relayRetry.retryAfterMs, relayWaits++, readMark?.signal));
        if (!isLive()) return fail("reset");
        if (!mayRetry) return fail("write-refused", failure.recordFailure, failure.error);
      }
      if (attempt > 0 && change.movesChat?.()) return fail("binding-retry-limit");

      const stored = await readRecordForWrite(tools, collection, storageId, by, mark);
      if (!isLive()) return fail("reset");
      if (stored === "refused")
        return fail("read-refused", { ...INVALID, keys: ["user_id", "organization_id"] });
      if ("failed" in stored)
        return fail("read-failed", { ...INVALID, keys: ["(stored row)"] }, stored.failed);
      const leastVersion = Math.max(knownRecords.get(key)?.version ?? 0, failure.currentVersion ?? 0);
      expected = stored.version;
      conflict.found(stored.version);

      const merged = await change.merge(stored.value);
      if ("exit" in merged) return failMerge(merged.exit);
      const next = stamp("settled" in merged ? merged.settled : merged.write);
      if ("settled" in merged && next && stored.version >= leastVersion) {
        if (!isLive()) return fail("reset");
        const settled = { record: next, version: stored.version };
        knownRecords.set(key, settled);
        return shown(settled, "created_at" in stored ? stored.created_at : undefined);
      }
      if (!next && change.needsValidMerge) return fail("invalid-merge");
      record = next ?? firstRecord;
    }
    return fail("exhausted");
  }

  async function confirmMove(
    pending: RecordValue<"chats">["pending_continuation"] | undefined,
    from: string,
    to: string,
  ) {
    if (!pending) return "continuation-unavailable";
    const result = await tools.readContinuation(pending.session_id, pending.request_id);
    const isConfirmed =
      result.ok &&
      result.data.phase === "complete" &&
      result.data.request_id === pending.request_id &&
      result.data.session_id === from &&
      result.data.target_session_id === to;
    return isConfirmed ? null : "continuation-unconfirmed";
  }

  return {
    ...reads,
    select,
    owner: () => owner,

    put: (
      collection: Table,
      id: string,
      value: unknown,
      base?: RecordFields,
      options: SaveOptions = {},
    ): Promise<WriteResult> => {
      const read = validateRecord(collection, id, value);
      if (!read && owner) {
        reportInvalidRecord(collection, id, value);
        return Promise.resolve({ ...INVALID, keys: invalidRecordPaths(collection, id, value) });
      }
      const { operation = "save", readMark } = options;
      const makeChange = (by: RecordOwner) =>
        saveChange({
          collection,
          value: asStored({ ...read?.value, ...by }),
          base,
          operation,
          ...(readMark && { readPosition: readMark.position }),
          confirmMove: async (chat, from, to) => confirmMove(chat?.pending_continuation, from, to),
        });
      return write(collection, id, makeChange, options);
    },

    updateFirstRun: (update: FirstRunUpdate) =>
      write("first_run", LOCAL_RECORD_ID, () => firstRunChange(update), {}),

    rename: (collection: Table, id: string, name: string) =>
      write(collection, id, () => renameChange(name), {}),

    async delete(collection: Table, id: string): Promise<WriteResult> {
      if (!owner) return DROPPED;
      const storageId = ownerScopedKey(collection, id, owner);
      const key = keyOf(collection, storageId);
      return deleteRecordWithRetry(tools, collection, storageId, owner, {
        live: liveSince(key),
        reset: () => reset(key),
      });
    },
  };
}
