import type { RecordOwner } from "@mivo/shared/records/owner-scope";
import { createOwnerRecordStore, type OwnerRecordStore } from "@mivo/shared/records/owner-store";
import type { Table } from "@mivo/shared/records/tables";
import { createRecordsTools } from "@mivo/shared/records/tools";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { createSignal } from "@mivo/shared/stores/signal";

// Whose records the page shows, and through which connection it reads and writes them.

let generation = 0;
let caller: RuntimeCaller | null = null;
let owner: RecordOwner | null = null;
let store: OwnerRecordStore | null = null;
let selection = 0;
const toolsChanged = createSignal();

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
  toolsChanged.emit();
}

/** The connection that records are read and written through. */
export const recordsCaller = (): RuntimeCaller | null => caller;

export const onRecordsToolsChange = toolsChanged.subscribe;

/** A record changed in the Runtime; version 0 tells of a removal. */
export interface RecordNotice {
  readonly table: Table;
  readonly id: string;
  readonly version: number;
}

const recordChanged = createSignal<[notice: RecordNotice | null]>();

/** Without a notice, any record may have changed. */
export const announceRecordChange = recordChanged.emit;
export const onRecordChange = recordChanged.subscribe;
