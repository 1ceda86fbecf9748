/*
 * Times the stages of a sync and leaves notes on how they ended. `run` opens a stage through
 * `begin`, awaits the work and closes it by the result; an abort, `failed` or a new start of the
 * same stage can close it earlier. The map of running stages allows one open measurement per
 * stage, and notes carry the stream state last given to `stream`.
 */
import { recordActivity } from "@mivo/shared/report/activity";
import { breadcrumbTime, type StreamState, type SyncStage } from "@mivo/shared/report/breadcrumbs";
import type { Schedule } from "@mivo/shared/values/schedule";

/**
 * A stage still running after 5 seconds leaves a "pending" note and goes on; its ending is noted
 * separately.
 */
const PENDING_MS = 5000;
/**
 * Caps the noted time at one hour: a stage of two hours is noted as 3600000.
 */
const MAX_ELAPSED_MS = 3_600_000;

/** Measures a stage in the trace of the start; ends it with the returned function. */
export type StartSpan = (stage: SyncStage) => ((outcome: "ok" | "error" | "cancelled") => void) | null;

interface SyncDiagnosticsOptions {
  readonly isLive: () => boolean;
  readonly schedule: Schedule;
  /** Whether the page shows records from its saved copy. */
  readonly isCopyPainted: () => boolean;
  readonly startSpan?: StartSpan;
}

type Outcome = "settled" | "failed" | "superseded";

export type SyncDiagnostics = ReturnType<typeof createSyncDiagnostics>;

/** Leaves a trail of how far the page came in reading the Runtime's state, for reports. */
export function createSyncDiagnostics({
  isLive,
  schedule,
  isCopyPainted,
  startSpan,
}: SyncDiagnosticsOptions) {
  let streamState: StreamState = "opening";
  const running = new Map<SyncStage, (outcome: Outcome) => void>();

  function note(stage: SyncStage, outcome: Outcome | "pending", elapsedMs: number) {
    if (!isLive()) return;
    const data = {
      sync_stage: stage,
      stream_state: streamState,
      stage_outcome: outcome,
      cache_painted: isCopyPainted(),
      elapsed_ms: Math.round(Math.min(Math.max(elapsedMs, 0), MAX_ELAPSED_MS)),
    };
    recordActivity({ timestamp: breadcrumbTime(Date.now()), category: "runtime.sync", data });
  }

  function begin(stage: SyncStage, signal: AbortSignal): (outcome: Outcome) => void {
    // Must come before the new entry is set, because the earlier `end` only acts while the map
    // still holds it.
    running.get(stage)?.("superseded");
    const startedAt = performance.now();
    const elapsed = () => performance.now() - startedAt;
    const endSpan = startSpan?.(stage);
    const cancelPending = schedule(() => note(stage, "pending", elapsed()), PENDING_MS);
    const supersede = () => end("superseded");
    function end(outcome: Outcome) {
      // Only the first ending counts. After an abort has noted "superseded", the rejected work
      // still calls `end("failed")`, which stops here and leaves a newer run of the stage alone.
      if (running.get(stage) !== end) return;
      running.delete(stage);
      cancelPending();
      signal.removeEventListener("abort", supersede);
      endSpan?.(outcome === "settled" ? "ok" : outcome === "failed" ? "error" : "cancelled");
      note(stage, outcome, elapsed());
    }
    running.set(stage, end);
    signal.addEventListener("abort", supersede);
    return end;
  }

  return {
    stream(state: StreamState): void {
      streamState = state;
      const crumb = { category: "runtime.stream" as const, data: { stream_state: state } };
      if (isLive()) recordActivity({ timestamp: breadcrumbTime(Date.now()), ...crumb });
    },
    /** The stage failed in a way that its result does not show. */
    failed(stage: SyncStage): void {
      // Ending the running stage here makes the later `end` in `run` do nothing, so the failure
      // stands even if the result looks fine.
      const end = running.get(stage);
      if (end) end("failed");
      else note(stage, "failed", 0);
    },
    async run<T>(
      stage: SyncStage,
      signal: AbortSignal,
      work: () => Promise<T>,
      isOk: (result: T) => boolean,
    ): Promise<T> {
      const end = begin(stage, signal);
      try {
        const result = await work();
        end(isOk(result) ? "settled" : "failed");
        return result;
      } catch (error) {
        end("failed");
        throw error;
      }
    },
  };
}
