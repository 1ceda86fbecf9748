import type { ProjectSchedule } from "@mivo/shared/records/trained-task";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore } from "../hooks/use-store";
import type { BoardInputs } from "./build-board";

// Sample data by which the list of what waits can be seen without anything waiting.

/** A scheduled run that has ended. */
export interface PreviewResult {
  readonly sessionId: string;
  readonly task: string;
  readonly agent: string;
  readonly project: string;
  readonly schedule: ProjectSchedule;
  readonly summary: string;
  readonly at: number;
  readonly late: boolean;
}

export interface NeedsPreview {
  /** What stands in the place of the person's own data. */
  readonly board: Partial<BoardInputs>;
  readonly results: readonly PreviewResult[];
}

/** Null while the person sees their own data. */
export const needsPreviewStore = createExternalStore<NeedsPreview | null>(null);
export const useNeedsPreview = (): NeedsPreview | null => useStore(needsPreviewStore);
