import { createExternalStore } from "@mivo/shared/stores/external-store";
import type { Schedule } from "@mivo/shared/values/schedule";

type SyncNotice =
  | { readonly kind: "updating" }
  | {
      readonly kind: "stale";
      /** When the records were last up to date. */
      readonly when: number | null;
      readonly retry: () => void;
    };

/** What the person is told about the age of the records on screen; null while there is nothing to say. */
export const syncNoticeStore = createExternalStore<SyncNotice | null>(null);
export const getSyncNotice = syncNoticeStore.getSnapshot;

const UPDATING_AFTER_MS = 1000;
const STALE_AFTER_MS = 10_000;

/** Whether the Runtime tells this page of changed records. */
export type SubscriptionState = "confirmed" | "failed" | "lost";

interface Run {
  readonly detach: () => void;
  isScanned: boolean;
}

interface NoticeOptions {
  readonly schedule: Schedule;
  readonly now: () => number;
  /** When the records were up to date that the page started with. */
  readonly restoredSyncTime: () => number | null;
  readonly retry: () => void;
}

/**
 * Tells whether the records on screen are being updated or may be out of date. They are up to date once they have
 * been read in full and the Runtime tells of every change from then on.
 */
export function createSyncNotice({ schedule, now, restoredSyncTime, retry }: NoticeOptions) {
  let subscription: "unknown" | "confirmed" | "missing" = "unknown";
  let isFresh = false;
  let lastSuccess: number | null = null;
  let run: Run | null = null;
  let stopTimers = () => {};

  const showStale = () =>
    syncNoticeStore.set({ kind: "stale", when: lastSuccess ?? restoredSyncTime(), retry });

  function armTimers(): void {
    stopTimers();
    const updating = schedule(() => syncNoticeStore.set({ kind: "updating" }), UPDATING_AFTER_MS);
    const stale = schedule(showStale, STALE_AFTER_MS);
    stopTimers = () => {
      updating();
      stale();
    };
  }

  function forgetRun(): void {
    stopTimers();
    run?.detach();
    run = null;
  }

  function failRun(): void {
    forgetRun();
    showStale();
  }

  function clearIfFresh(): void {
    if (!run?.isScanned || subscription !== "confirmed") return;
    forgetRun();
    isFresh = true;
    syncNoticeStore.set(null);
  }

  return {
    /** Follows a load or a catch-up; the result takes how it ended. */
    begin(signal: AbortSignal): (ok: boolean) => void {
      forgetRun();
      isFresh = false;
      const mine: Run = { detach: () => signal.removeEventListener("abort", failRun), isScanned: false };
      run = mine;
      signal.addEventListener("abort", failRun, { once: true });
      if (subscription !== "missing") armTimers();
      return (ok) => {
        if (run !== mine) return;
        if (!ok) return failRun();
        lastSuccess = now();
        if (subscription === "missing") return failRun();
        mine.isScanned = true;
        clearIfFresh();
      };
    },

    subscription(state: SubscriptionState): void {
      if (state === "confirmed") {
        subscription = "confirmed";
        clearIfFresh();
        return;
      }
      subscription = "missing";
      if (isFresh) lastSuccess = now();
      isFresh = false;
      stopTimers();
      showStale();
    },

    /** A new connection is being made, on which the Runtime has yet to be asked for changes. */
    reattaching(): void {
      subscription = "unknown";
      if (run) armTimers();
    },

    isConfirmed: () => subscription === "confirmed",
    supersede: forgetRun,

    stop(): void {
      forgetRun();
      syncNoticeStore.set(null);
    },
  };
}
