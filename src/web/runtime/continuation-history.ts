import type { ContinuationSummary } from "@mivo/shared/runtime/continuation-status";
import type { SessionEvent } from "@mivo/shared/runtime/events";

export interface HistorySegment {
  readonly session_id: string;
  readonly through_seq: number;
  readonly opener_seq: number | null;
  readonly complete_from_start: boolean;
}

/** The history of a chat over all its sessions. */
export interface ContinuationHistory {
  /** The chat's first session. */
  readonly root: string;
  readonly segments: readonly HistorySegment[];
  readonly operations: readonly ContinuationSummary[];
  readonly logs: ReadonlyMap<string, readonly SessionEvent[]>;
}
