import { createKnownRecords } from "./known-records";
import { applyFirstRunUpdate, type FirstRunUpdate, type RecordFields } from "./merge";
import { createOwnerReads } from "./owner-reads";
import { LOCAL_RECORD_ID, ownerScopedKey, type RecordOwner } from "./owner-scope";
import {
  asStored,
  DROPPED,
  rejectInvalid,
  type SaveOptions,
  type WriteRequest,
  type WriteResult,
  writeRecord,
} from "./owner-writes";
import { saveChange, valueChange } from "./record-change";
import type { Table } from "./tables";
import { deleteRecordWithRetry, type RecordsTools } from "./tools";
import { type RecordValue, validateRecord } from "./validate";

export type OwnerRecordStore = ReturnType<typeof createOwnerRecordStore>;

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
  const known = createKnownRecords(account);

  function beginRead() {
    const epoch = promotionEpoch();
    return {
      ...known.begin(),
      owner: known.owner(),
      canPromote: () => epoch !== null && promotionEpoch() === epoch,
    };
  }

  const reads = createOwnerReads(tools, beginRead, known.accept);
  /** By record: the end of the latest write. Writes of our own would only get in each other's way. */
  const writes = new Map<string, Promise<void>>();

  function write(request: WriteRequest): Promise<WriteResult> {
    const key = `${request.collection}\0${request.id}`;
    const result = writeRecord(tools, known, request, writes.get(key));
    // A read mark may have to wait for the relay, and nothing that the person does waits for it.
    if (request.options?.readMark) return result;
    const forget = () => {
      if (writes.get(key) === end) writes.delete(key);
    };
    const end: Promise<void> = result.then(forget, forget);
    writes.set(key, end);
    return result;
  }

  /** Makes a change on the record as it stands, whoever else writes to it. */
  async function change<T extends Table>(
    collection: T,
    id: string,
    changed: (value: RecordValue<T>) => RecordValue<T>,
  ): Promise<WriteResult> {
    const owner = known.owner();
    if (owner && !known.get(collection, ownerScopedKey(collection, id, owner)))
      await reads.get(collection, id);
    const makeChange = () =>
      valueChange(collection, id, (value) => changed(value as RecordValue<T>) as RecordFields);
    return write({ collection, id, makeChange });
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
    select: known.select,
    owner: known.owner,

    async put(
      collection: Table,
      id: string,
      value: unknown,
      base?: RecordFields,
      options: SaveOptions = {},
    ): Promise<WriteResult> {
      const read = validateRecord(collection, id, value);
      if (!read && known.owner()) return rejectInvalid(collection, id, value);
      const { operation = "save", readMark } = options;
      const makeChange = (by: RecordOwner) =>
        saveChange({
          collection,
          id,
          value: asStored({ ...read?.value, ...by }),
          base,
          operation,
          ...(readMark && { readPosition: readMark.position }),
          confirmMove: async (chat, from, to) => confirmMove(chat?.pending_continuation, from, to),
        });
      return write({ collection, id, makeChange, options });
    },

    change,

    /** Moves the first run on, as far as the stored one lets it. */
    updateFirstRun: (update: FirstRunUpdate) =>
      change("first_run", LOCAL_RECORD_ID, (firstRun) => applyFirstRunUpdate(firstRun, update)),

    rename: (collection: Table, id: string, name: string) =>
      change(collection, id, (value) => ({ ...value, name })),

    async delete(collection: Table, id: string): Promise<WriteResult> {
      const owner = known.owner();
      if (!owner) return DROPPED;
      const storageId = ownerScopedKey(collection, id, owner);
      const { live } = known.begin();
      return deleteRecordWithRetry(tools, collection, storageId, owner, {
        known: known.get(collection, storageId)?.version,
        live: () => live(collection, storageId),
        reset: () => known.reset(collection, storageId),
      });
    },
  };
}
