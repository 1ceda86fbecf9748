import type { Schedule } from "@mivo/shared/values/schedule";
import type { RecordNotice } from "../stores/record-session";

/** Changes that come that close to each other are handed on together. */
const GATHER_MS = 16;
/** So many changed records are read one by one; more at once are read together. */
const FEW = 10;
const LOAD_CHECK_MS = 100;
const RETRY_MS = 1000;

interface RecordChangesOptions {
  readonly schedule: Schedule;
  /** A load is under way, which reads all records. */
  readonly isLoading: () => boolean;
  readonly announce: (change: RecordNotice) => void;
  /** Whether the Runtime tells all that changed in one go. */
  readonly canCatchUp: () => boolean;
  /** Reads that; false when it did not come. */
  readonly catchUp: () => Promise<boolean>;
}

/** Takes the news of changed records to the page's caches, however many there are. */
export function createRecordChanges(options: RecordChangesOptions) {
  const { schedule, isLoading, announce, canCatchUp, catchUp } = options;
  let waiting = new Map<string, RecordNotice>();
  let isReading = false;
  let cancel: (() => void) | null = null;

  function plan(ms: number): void {
    if (isReading) return;
    cancel ??= schedule(() => {
      cancel = null;
      void handOn();
    }, ms);
  }

  async function handOn(): Promise<void> {
    if (waiting.size > FEW && isLoading()) return plan(LOAD_CHECK_MS);
    const changes = waiting;
    waiting = new Map();
    if (changes.size <= FEW || !canCatchUp()) {
      for (const change of changes.values()) announce(change);
      return;
    }
    const startedAt = Date.now();
    isReading = true;
    const isRead = await catchUp();
    isReading = false;
    if (!isRead) {
      // The connection may be gone; thousands of single questions would not get an answer either.
      waiting = new Map([...changes, ...waiting]);
      return plan(RETRY_MS);
    }
    // While more and more comes, the page has as much time for the person as it takes for the news.
    if (waiting.size > 0) plan(Math.max(GATHER_MS, Date.now() - startedAt));
  }

  return {
    add(change: RecordNotice): void {
      waiting.set(`${change.table} ${change.id}`, change);
      plan(GATHER_MS);
    },
    stop(): void {
      cancel?.();
      cancel = null;
      waiting.clear();
    },
  };
}
