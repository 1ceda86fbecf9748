import type { StepItem, StepRecord, TranscriptItem } from "../transcript/model/model";

type ItemEntry = { readonly type: "item"; readonly item: TranscriptItem } | StepRunEntry;

/** Steps that show as one line. */
interface StepRunEntry {
  readonly type: "run";
  readonly key: string;
  readonly steps: readonly StepItem[];
  /** The last step, while it runs. */
  readonly live: StepItem | null;
}

/** The fewest finished steps that fold into one line. */
export const STEP_RUN_MIN = 2;

const BROWSER_TABS_TOOL = "mcp__claude-in-chrome__tabs_context_mcp";
const LOST_TAB_GROUP = "This session's tab group no longer exists";

/** A scheduled task lost the browser tab that was kept for it. */
export function isLostBrowserTabGroup(step: StepRecord, scheduled: boolean): boolean {
  return (
    scheduled &&
    step.tool === BROWSER_TABS_TOOL &&
    !step.safetyCheck &&
    step.result?.startsWith(LOST_TAB_GROUP) === true
  );
}

export function isGroupableStep(item: TranscriptItem, scheduled: boolean): item is StepItem {
  return (
    item.type === "step" &&
    !item.permission?.pending &&
    item.step.stoppedByApp === undefined &&
    item.step.questions === null &&
    !isLostBrowserTabGroup(item.step, scheduled)
  );
}

/** Folds steps that follow each other. `running`: the list's last steps may still go on. */
export function groupSteps(
  items: readonly TranscriptItem[],
  scheduled = false,
  running = false,
): readonly ItemEntry[] {
  const entries: ItemEntry[] = [];
  let steps: StepItem[] = [];
  for (const item of items) {
    if (isGroupableStep(item, scheduled)) {
      steps.push(item);
      continue;
    }
    groupStepRun(entries, steps, false);
    steps = [];
    entries.push({ type: "item", item });
  }
  groupStepRun(entries, steps, running);
  return entries;
}

/** Adds steps that follow each other, as one run where they make one. */
export function groupStepRun(entries: ItemEntry[], steps: readonly StepItem[], isFinal: boolean): void {
  const [first] = steps;
  const last = steps.at(-1);
  if (!first || !last) return;
  const live = last.step.result === null && !last.step.endedAs ? last : null;
  if (live?.permission) {
    groupStepRun(entries, steps.slice(0, -1), isFinal);
    entries.push({ type: "item", item: live });
  } else if (steps.length >= STEP_RUN_MIN || live || isFinal)
    entries.push({ type: "run", key: `run-${first.key}`, steps, live });
  else entries.push({ type: "item", item: first });
}
