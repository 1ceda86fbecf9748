import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { appendEventBatch } from "../stores/session-events";
import { listRuntimeSessions, reloadFailedSessions } from "../sync/session-readers";
import { type ActivityPages, emptyActivityPages, mergeActivityPage } from "./model";

export interface ActivityHistory {
  readonly pages: ActivityPages;
  readonly phase: "idle" | "loading" | "error";
}

interface HistoryRules {
  /** How many rows the sessions make in the table. */
  readonly rowCount: (rows: readonly SessionListEntry[]) => number;
  /** Whether further sessions may make rows. */
  readonly moreRows: (rows: readonly SessionListEntry[]) => boolean;
}

/** Reads the history of sessions for as many rows as a page has sessions, since many of those are no chats. */
export function createHistoryLoader({ rowCount, moreRows }: HistoryRules) {
  const store = createExternalStore<ActivityHistory>({ pages: emptyActivityPages, phase: "idle" });
  let tools: RuntimeCaller | null = null;
  /** With whom the pages were read. */
  let readWith: RuntimeCaller | null = null;
  let generation = 0;
  let inFlight = 0;
  let cursor: string | null = null;

  const setPhase = (phase: ActivityHistory["phase"]) => store.set({ ...store.getSnapshot(), phase });

  async function load(caller: RuntimeCaller, from: string | null): Promise<void> {
    generation += 1;
    const own = generation;
    const isCurrent = () => own === generation;
    inFlight = own;
    setPhase("loading");
    let pages = from === null ? emptyActivityPages : store.getSnapshot().pages;
    let count = 0;
    try {
      for (cursor = from; ; cursor = pages.nextBefore) {
        const page = await listRuntimeSessions(caller, cursor === null ? {} : { before: cursor });
        if (!isCurrent()) return;
        if (!page.ok) return setPhase("error");
        const before = rowCount(pages.rows);
        pages = mergeActivityPage(pages, page.data);
        count += rowCount(pages.rows) - before;
        readWith = caller;
        store.set({ pages, phase: "loading" });
        // Why a session failed decides what to call it; the rest need not wait for that.
        const events = new Map<string, SessionEvent[]>();
        await reloadFailedSessions(caller, page.data.sessions, isCurrent, (id, event) => {
          const own = events.get(id);
          if (own) own.push(event);
          else events.set(id, [event]);
        });
        if (!isCurrent()) return;
        appendEventBatch(events);
        const isEnough = count >= page.data.sessions.length;
        if (pages.nextBefore === null || isEnough || !moreRows(pages.rows)) break;
      }
      setPhase("idle");
    } finally {
      if (inFlight === own) inFlight = 0;
    }
  }

  return {
    store,
    /** Starts anew with another connection; what is shown stays until its first page is there. */
    open(next: RuntimeCaller | null): void {
      tools = next;
      if (next) void load(next, null);
    },
    close(): void {
      generation += 1;
      tools = null;
    },
    loadMore(): void {
      const { nextBefore } = store.getSnapshot().pages;
      if (tools && tools === readWith && inFlight !== generation && nextBefore !== null)
        void load(tools, nextBefore);
    },
    retry(): void {
      if (tools && inFlight !== generation) void load(tools, cursor);
    },
  };
}
