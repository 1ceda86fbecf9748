import { createKnownRecords } from "./known-records";
import type { FirstRunUpdate, RecordFields } from "./merge";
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
import { firstRunChange, renameChange, saveChange } from "./record-change";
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

  const write = (request: WriteRequest) => writeRecord(tools, known, request);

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
    ...createOwnerReads(tools, beginRead, known.accept),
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
          value: asStored({ ...read?.value, ...by }),
          base,
          operation,
          ...(readMark && { readPosition: readMark.position }),
          confirmMove: async (chat, from, to) => confirmMove(chat?.pending_continuation, from, to),
        });
      return write({ collection, id, makeChange, options });
    },

    updateFirstRun: (update: FirstRunUpdate) =>
      write({ collection: "first_run", id: LOCAL_RECORD_ID, makeChange: () => firstRunChange(update) }),

    rename: (collection: Table, id: string, name: string) =>
      write({ collection, id, makeChange: () => renameChange(name) }),

    async delete(collection: Table, id: string): Promise<WriteResult> {
      const owner = known.owner();
      if (!owner) return DROPPED;
      const storageId = ownerScopedKey(collection, id, owner);
      const { live } = known.begin();
      return deleteRecordWithRetry(tools, collection, storageId, owner, {
        live: () => live(collection, storageId),
        reset: () => known.reset(collection, storageId),
      });
    },
  };
}
