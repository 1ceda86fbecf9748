import { reportHandledError } from "@mivo/shared/report/handled";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { onPowerEpoch, whenAwake } from "@mivo/shared/runtime/calling/power-epoch";
import type { Schedule } from "@mivo/shared/values/schedule";
import type { LocalCopySync } from "./local-copy-sync";
import { createSyncNotice, type SubscriptionState } from "./sync-notice";

const CATCH_UP_AFTER_MS = 100;

interface CatchUpOptions {
  readonly copy: Pick<LocalCopySync, "hasBrowserCopy" | "restoredSyncTime" | "canCatchUp" | "catchUp">;
  readonly schedule: Schedule;
  readonly live: () => boolean;
  /** Aborts with the connection of the present load. */
  readonly scope: () => AbortSignal;
  readonly loading: () => boolean;
  readonly activeTools: () => RuntimeCaller | null;
  /** Loads anew; with `retire`, over a new connection. */
  readonly reload: (retire: boolean) => void;
}

export type RecordsCatchUp = ReturnType<typeof createRecordsCatchUp>;

/** After the computer slept, reads what the page missed of the records, over the connection that it still has. */
export function createRecordsCatchUp(options: CatchUpOptions) {
  const { copy, schedule, live, scope, loading, activeTools, reload } = options;
  let isWanted = false;
  let running: AbortController | null = null;
  let cancelStart = () => {};
  let cancelWait = () => {};

  const notice = copy.hasBrowserCopy
    ? createSyncNotice({ schedule, now: Date.now, restoredSyncTime: copy.restoredSyncTime, retry })
    : null;

  const usableTools = () => {
    const tools = activeTools();
    return tools && !scope().aborted && copy.canCatchUp(tools) ? tools : null;
  };

  async function catchUp(): Promise<void> {
    if (!isWanted || running || loading()) return;
    isWanted = false;
    const tools = usableTools();
    if (!tools) return;
    const mine = new AbortController();
    running = mine;
    const signal = AbortSignal.any([scope(), mine.signal]);
    const finish = notice?.begin(signal);
    try {
      finish?.(await copy.catchUp(tools, () => live() && activeTools() === tools && !signal.aborted, signal));
    } catch (error) {
      finish?.(false);
      reportHandledError(error, { site: "runtime.connect" });
    }
    running = null;
    // The computer may have slept again meanwhile.
    await catchUp();
  }

  function retry(): void {
    const canCatchUp = notice?.isConfirmed() === true && usableTools() !== null;
    if (!canCatchUp || loading()) {
      reload(!canCatchUp);
      return;
    }
    isWanted = true;
    running?.abort();
    void catchUp();
  }

  const unsubscribe = onPowerEpoch(() => {
    isWanted = false;
    cancelStart();
    cancelWait();
    cancelWait = whenAwake(() => {
      cancelStart();
      cancelStart = schedule(() => {
        isWanted = true;
        void catchUp();
      }, CATCH_UP_AFTER_MS);
    });
  });

  return {
    catchUp,
    reattaching: () => notice?.reattaching(),
    subscription: (state: SubscriptionState) => notice?.subscription(state),
    /** The load that was followed is not the present one any more. */
    supersede: () => notice?.supersede(),

    /** A load reads everything, so no catch-up is due; the result takes how the load ended. */
    beginLoad(signal: AbortSignal): ((ok: boolean) => void) | undefined {
      cancelStart();
      isWanted = false;
      return notice?.begin(signal);
    },

    stop(): void {
      unsubscribe();
      cancelStart();
      cancelWait();
      running?.abort();
      notice?.stop();
    },
  };
}
