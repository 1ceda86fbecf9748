import { readMark, readUpTo } from "@mivo/shared/records/read-mark";
import type { ReadMark } from "@mivo/shared/records/tools";
import type { RecordValue } from "@mivo/shared/records/validate";
import { isLater, type Moment } from "@mivo/shared/runtime/protocol/events";
import { saveRecord } from "./record-write";
import { chatsStore, getChats, getThreads, type RecordRow, threadsStore } from "./records";

type MarkedTable = "chats" | "threads";
type MarkedValue<T extends MarkedTable> = RecordValue<T>;

interface Entry {
  /** The newest mark wanted. */
  upTo: Moment;
  readonly cancel: AbortController;
}

type Caches = { readonly [T in MarkedTable]: () => readonly RecordRow<T>[] };
type Save = <T extends MarkedTable>(
  table: T,
  id: string,
  value: MarkedValue<T>,
  /** What the mark was put on: whatever changed since then stays as it is. */
  base: MarkedValue<T>,
  mark: ReadMark,
) => Promise<boolean>;

/** Writes up to when chats and threads have been read: one write at a time for each, later marks folded in. */
export function createReadMarkQueue(caches: Caches, save: Save) {
  const entries = { chats: new Map<string, Entry>(), threads: new Map<string, Entry>() };

  /** The record, unless it is gone, archived or read up to then. */
  function unreadValue<T extends MarkedTable>(
    table: T,
    id: string,
    upTo: Moment | null,
  ): MarkedValue<T> | undefined {
    const value = caches[table]().find((row) => row.id === id)?.value;
    const read = value && readUpTo(value);
    return value && !value.archived && (!read || (upTo && isLater(upTo, read))) ? value : undefined;
  }

  async function writeMarks(table: MarkedTable, id: string, entry: Entry): Promise<void> {
    const { signal } = entry.cancel;
    const mark: ReadMark = { signal, position: () => entry.upTo };
    let written: Moment;
    do {
      written = entry.upTo;
      const value = unreadValue(table, id, written);
      if (!value || !(await save(table, id, { ...value, ...readMark(written) }, value, mark))) break;
    } while (!signal.aborted && isLater(entry.upTo, written));
    if (!signal.aborted) entries[table].delete(id);
  }

  function cancel(table: MarkedTable, id: string): void {
    entries[table].get(id)?.cancel.abort();
    entries[table].delete(id);
  }

  return {
    cancel,

    save(table: MarkedTable, id: string, seen: Moment | null): void {
      if (!unreadValue(table, id, seen)) return;
      const upTo = { ...seen, at: Math.max(Date.now(), seen?.at ?? 0) };
      const running = entries[table].get(id);
      if (running) {
        if (isLater(upTo, running.upTo)) running.upTo = upTo;
        return;
      }
      const entry: Entry = { upTo, cancel: new AbortController() };
      entries[table].set(id, entry);
      void writeMarks(table, id, entry);
    },

    /** Ends the writes of records that have left the cache or were archived. */
    cancelGone(table: MarkedTable): void {
      if (entries[table].size === 0) return;
      const open = new Set(
        caches[table]()
          .filter(({ value }) => !value.archived)
          .map(({ id }) => id),
      );
      for (const id of entries[table].keys()) if (!open.has(id)) cancel(table, id);
    },

    reset(): void {
      for (const table of ["chats", "threads"] as const)
        for (const id of entries[table].keys()) cancel(table, id);
    },
  };
}

const queue = createReadMarkQueue({ chats: getChats, threads: getThreads }, (table, id, value, base, mark) =>
  saveRecord(table, id, value, base, { operation: "thread-read", readMark: mark }),
);
chatsStore.subscribe(() => queue.cancelGone("chats"));
threadsStore.subscribe(() => queue.cancelGone("threads"));

/** The person has seen the chat or thread up to then; null where nothing is known to have happened. */
export const saveReadMark = queue.save;
export const resetReadMarks = queue.reset;
