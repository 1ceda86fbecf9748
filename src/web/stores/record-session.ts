import type { RecordOwner } from "@mivo/shared/records/owner-scope";
import { createOwnerRecordStore, type OwnerRecordStore } from "@mivo/shared/records/owner-store";
import type { Table } from "@mivo/shared/records/tables";
import { createRecordsTools } from "@mivo/shared/records/tools";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";

// Whose records the page shows, and through which connection it reads and writes them.

let generation = 0;
let caller: RuntimeCaller | null = null;
let owner: RecordOwner | null = null;
let store: OwnerRecordStore | null = null;
let selection = 0;
const toolsListeners = new Set<() => void>();

/** Grows with every reset of the page's data; an answer to a question of an earlier generation is dropped. */
export const storeGeneration = (): number => generation;

export function raiseStoreGeneration(): void {
  generation += 1;
}

/** The records of the signed-in account; null without an account or a connection. */
export const ownerRecordStore = (): OwnerRecordStore | null => store;

function renewStore(): void {
  selection += 1;
  const mine = selection;
  store =
    caller && owner
      ? createOwnerRecordStore(createRecordsTools(caller), owner, () => (mine === selection ? mine : null))
      : null;
}

export const recordsOwner = (): RecordOwner | null => owner;

export function setRecordsOwner(next: RecordOwner | null): void {
  if (next?.user_id === owner?.user_id && next?.organization_id === owner?.organization_id) return;
  owner = next;
  renewStore();
}

/** Reads and writes records through this caller from now on. */
export function setRecordsTools(next: RuntimeCaller | null): void {
  if (next === caller) return;
  caller = next;
  renewStore();
  for (const listener of toolsListeners) listener();
}

export function onRecordsToolsChange(listener: () => void): () => void {
  toolsListeners.add(listener);
  return () => {
    toolsListeners.delete(listener);
  };
}

/** A record changed in the Runtime; version 0 tells of a removal. */
export interface RecordNotice {
  readonly table: Table;
  readonly id: string;
  readonly version: number;
}

const noticeListeners = new Set<(notice: RecordNotice | null) => void>();

/** Without a notice, any record may have changed. */
export function announceRecordChange(notice: RecordNotice | null): void {
  for (const listener of noticeListeners) listener(notice);
}

export function onRecordChange(listener: (notice: RecordNotice | null) => void): () => void {
  noticeListeners.add(listener);
  return () => {
    noticeListeners.delete(listener);
  };
}
