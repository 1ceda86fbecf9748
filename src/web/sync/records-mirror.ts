import type { RecordRow } from "@mivo/shared/records/local-copy";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import type { SyncPage } from "@mivo/shared/runtime/protocol/tools/sync";
import { recordRowKey } from "./record-rows";
import { type LocalCopySnapshot, LocalCopySnapshotSchema } from "./sync-shapes";

/** What the page asks of the copy that its host keeps. */
export type CopyRequest =
  | { readonly op: "snapshot"; readonly offline?: true }
  | { readonly op: "putRecord"; readonly record: RecordRow }
  | { readonly op: "putStatus"; readonly status: SessionStatus }
  | { readonly op: "resetSync"; readonly wipe: true; readonly replacedStoreId: string }
  | {
      readonly op: "syncPage";
      readonly page: SyncPage;
      readonly full: boolean;
      readonly replace: boolean;
      readonly truncations: readonly { readonly session_id: string; readonly through: number }[];
    };
export type AskCopy = (request: CopyRequest) => Promise<unknown>;

/**
 * Keeps the host's copy in step with the page's records. The copy only saves time: when it fails twice in a row,
 * the page goes on without it.
 */
export function createRecordsMirror(ask: AskCopy | null) {
  let copy = ask;
  let storeId: string | null = null;
  let cursor: number | null = null;
  let hasFailed = false;
  /** The records that the copy certainly holds. */
  const savedKeys = new Set<string>();
  const pending = new Set<Promise<unknown>>();

  function track(work: Promise<unknown>): void {
    const settled = work
      .catch(() => {})
      .finally(() => {
        pending.delete(settled);
      });
    pending.add(settled);
  }

  const send = async (request: CopyRequest): Promise<unknown> => {
    try {
      return await copy?.(request);
    } catch {
      return false;
    }
  };

  /** Whether the copy took the request; one that did not is out of the running sync. */
  async function store(request: CopyRequest): Promise<boolean> {
    const answer = await send(request);
    if (answer !== false && answer !== "disabled") return true;
    savedKeys.clear();
    if (hasFailed || answer === "disabled") copy = null;
    hasFailed = true;
    return false;
  }

  async function readSnapshot(offline?: true): Promise<LocalCopySnapshot | null> {
    if (!copy) return null;
    const answer = await send({ op: "snapshot", ...(offline && { offline }) });
    return LocalCopySnapshotSchema.safeParse(answer).data ?? null;
  }

  const noteSaved = (row: RecordRow) => {
    if (row.value === null) savedKeys.delete(recordRowKey(row));
    else savedKeys.add(recordRowKey(row));
  };

  const hasSavedRecords = () => copy !== null && cursor !== null && savedKeys.size > 0;

  return {
    track,
    isUsed: () => copy !== null,
    hasCursor: () => cursor !== null,
    hasSavedRecords,
    /** From where the copy goes on, if it is one of this store. */
    cursorFor: (seenStoreId: string | null) => (storeId === seenStoreId ? cursor : null),

    async ready(): Promise<void> {
      while (pending.size > 0) await Promise.all(pending);
    },

    async restore(): Promise<LocalCopySnapshot | null> {
      const snapshot = await readSnapshot();
      if (!snapshot) {
        copy = null;
        return null;
      }
      ({ store_id: storeId, cursor } = snapshot);
      for (const row of snapshot.records) noteSaved(row);
      return snapshot;
    },

    /** Whether the copy can be shown while the Runtime is out of reach. */
    async canBrowse(): Promise<boolean> {
      if (!hasSavedRecords()) return false;
      const snapshot = await readSnapshot(true);
      return (
        snapshot !== null &&
        snapshot.store_id === storeId &&
        snapshot.cursor !== null &&
        snapshot.records.some(({ value }) => value !== null)
      );
    },

    putRecord(record: RecordRow): void {
      if (!copy) return;
      const stored = send({ op: "putRecord", record }).then((answer) => {
        if (answer === true) noteSaved(record);
        else if (answer === false) savedKeys.clear();
      });
      track(stored);
    },

    putStatus(status: SessionStatus): void {
      if (copy) track(send({ op: "putStatus", status }));
    },

    /** Wipes a copy of another store than this one; false when that failed. */
    async turnTo(seenStoreId: string): Promise<boolean> {
      if (storeId === null || storeId === seenStoreId) return true;
      if (!(await store({ op: "resetSync", wipe: true, replacedStoreId: storeId }))) return false;
      storeId = null;
      cursor = null;
      savedKeys.clear();
      return true;
    },

    /** Stores one page of a sync. A full one replaces the copy with its last page. */
    async savePage(page: SyncPage, full: boolean): Promise<boolean> {
      const isLast = page.next === null;
      const truncations = page.sessions.flatMap(({ session_id, truncated_through: through }) =>
        through === null ? [] : [{ session_id, through }],
      );
      if (!(await store({ op: "syncPage", page, full, replace: full && isLast, truncations }))) return false;
      storeId = page.store_id;
      if (full && !isLast) return true;
      if (full) savedKeys.clear();
      for (const row of page.records) noteSaved(row);
      if (isLast) {
        cursor = page.cursor;
        hasFailed = false;
      }
      return true;
    },
  };
}
