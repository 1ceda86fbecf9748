import type { Table } from "@mivo/shared/records/tables";

// What tells a current answer of the Runtime from a stale one, while local writes, change notices and listings
// cross each other.

interface RecordHistory {
  /** Local writes begun and change notices heard. */
  changes: number;
  /** Local writes begun. */
  ownWrites: number;
  /** The number of the write in flight. */
  pendingWrite: number | null;
  /** The highest version that notices named since the latest local write began. */
  remoteVersion: number | undefined;
  changedDuringWrite: boolean;
  removedDuringWrite: boolean;
  /** The page removed it itself, and knows of nothing that came after. */
  removedHere: boolean;
  /** Told when no write is in flight any more. */
  readonly waiting: Set<() => void>;
}

const readGenerations = new Map<Table, number>();
const histories = new Map<string, RecordHistory>();
const deliveredVersions = new Map<string, number>();

const recordKey = (collection: Table, id: string) => `${collection}\0${id}`;

function historyOf(collection: Table, id: string): RecordHistory {
  const key = recordKey(collection, id);
  let history = histories.get(key);
  if (!history) {
    history = {
      changes: 0,
      ownWrites: 0,
      pendingWrite: null,
      remoteVersion: undefined,
      changedDuringWrite: false,
      removedDuringWrite: false,
      removedHere: false,
      waiting: new Set(),
    };
    histories.set(key, history);
  }
  return history;
}

export function clearRecordBookkeeping(): void {
  const waiting = [...histories.values()].flatMap((history) => [...history.waiting]);
  readGenerations.clear();
  histories.clear();
  deliveredVersions.clear();
  for (const resolve of waiting) resolve();
}

export const collectionReadGeneration = (collection: Table): number => readGenerations.get(collection) ?? 0;

/** Makes every answer to an earlier listing of the collection stale. */
export function beginCollectionRead(collection: Table): number {
  const generation = collectionReadGeneration(collection) + 1;
  readGenerations.set(collection, generation);
  return generation;
}

/** What a read or a write has to remember to judge its answer later. */
interface RecordMark {
  readonly seen: number;
  readonly own: number;
}

export function beginRecordRead(collection: Table, id: string): RecordMark {
  const { changes, ownWrites } = historyOf(collection, id);
  return { seen: changes, own: ownWrites };
}

/** Whether the answer to a read, which found this version or nothing, tells all that is known by now. */
export function isReadCurrent(collection: Table, id: string, mark: RecordMark, version = 0): boolean {
  const history = historyOf(collection, id);
  if (history.changes === mark.seen) return true;
  const isNewest = version > 0 && (history.remoteVersion ?? 0) <= version;
  return isNewest && history.ownWrites === mark.own && !history.removedDuringWrite;
}

export function beginRecordWrite(collection: Table, id: string): RecordMark {
  const history = historyOf(collection, id);
  history.ownWrites += 1;
  history.changes += 1;
  history.pendingWrite = history.ownWrites;
  history.remoteVersion = 0;
  history.removedDuringWrite = false;
  history.removedHere = false;
  beginCollectionRead(collection);
  return { seen: history.changes, own: history.ownWrites };
}

/** A change notice; version 0 tells of a removal. */
export function noteRecordChange(collection: Table, id: string, version: number): void {
  const history = historyOf(collection, id);
  history.changes += 1;
  history.remoteVersion = Math.max(version, history.remoteVersion ?? 0);
  if (version === 0) history.removedDuringWrite = true;
  else history.removedHere = false;
}

export function noteOwnRemoval(collection: Table, id: string): void {
  historyOf(collection, id).removedHere = true;
}

/** Whether the news that the record is gone can only be of the page's own removal. */
export const isRemovedHere = (collection: Table, id: string): boolean =>
  histories.get(recordKey(collection, id))?.removedHere ?? false;

/** Whether the answer to a write tells all that is known by now; a failed write has no version. */
export function isWriteCurrent(
  collection: Table,
  id: string,
  { seen, own }: RecordMark,
  version: number | null,
): boolean {
  const history = historyOf(collection, id);
  if (history.changes === seen) return true;
  return (
    version !== null &&
    history.ownWrites === own &&
    (history.remoteVersion ?? 0) <= version &&
    !(version > 0 && history.removedDuringWrite)
  );
}

/** Ends a write; true when the record has to be read because its answer does not cover what happened meanwhile. */
export function endRecordWrite(collection: Table, id: string, own: number, current: boolean): boolean {
  const history = historyOf(collection, id);
  // The end of a later write sees to it, unless that has come already.
  if (history.ownWrites !== own) return !current && history.pendingWrite === null;
  const missedChange = history.changedDuringWrite && !current;
  history.pendingWrite = null;
  history.changedDuringWrite = false;
  for (const resolve of history.waiting) resolve();
  history.waiting.clear();
  return missedChange;
}

export const hasPendingWrite = (collection: Table, id: string): boolean =>
  (histories.get(recordKey(collection, id))?.pendingWrite ?? null) !== null;

/** Resolves once the page writes the record no more. */
export const pendingWriteEnd = (collection: Table, id: string): Promise<void> =>
  new Promise((resolve) => historyOf(collection, id).waiting.add(resolve));

/** Whether a removal was heard since the latest local write began. */
export const isRemovedDuringWrite = (collection: Table, id: string): boolean =>
  histories.get(recordKey(collection, id))?.removedDuringWrite ?? false;

export function markChangedDuringWrite(collection: Table, id: string): void {
  historyOf(collection, id).changedDuringWrite = true;
}

/** NaN before any write or notice. */
export const remoteVersionDuringWrite = (collection: Table, id: string): number =>
  histories.get(recordKey(collection, id))?.remoteVersion ?? Number.NaN;

export function setDeliveredVersion(collection: Table, id: string, version: number): void {
  deliveredVersions.set(recordKey(collection, id), version);
}

export function forgetDeliveredVersion(collection: Table, id: string): void {
  deliveredVersions.delete(recordKey(collection, id));
}

/** Whether the cache already shows the record at this version or a later one. */
export const hasDeliveredVersion = (collection: Table, id: string, version: number): boolean =>
  (deliveredVersions.get(recordKey(collection, id)) ?? -1) >= version;

export const clearDeliveredVersions = (): void => deliveredVersions.clear();
