import type { StepItem, StepRecord, TranscriptItem } from "../transcript/model/model";
import { isDeclined } from "./step-texts";

export type ItemEntry = { readonly type: "item"; readonly item: TranscriptItem } | StepRunEntry;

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

/** Nobody allowed it. */
const neverRan = ({ step, permission }: StepItem): boolean =>
  step.stoppedByApp !== undefined ||
  step.stoppedByMivo !== undefined ||
  (permission !== null && (permission.unanswered === true || isDeclined(permission)));

export function isGroupableStep(item: TranscriptItem, scheduled: boolean): item is StepItem {
  return (
    item.type === "step" &&
    !item.permission?.pending &&
    !neverRan(item) &&
    item.step.questions === null &&
    !isLostBrowserTabGroup(item.step, scheduled)
  );
}

/** Folds steps that follow each other. `running`: the list's last steps may still go on. */
export const groupSteps = (
  items: readonly TranscriptItem[],
  scheduled = false,
  running = false,
): readonly ItemEntry[] => createStepFolder(scheduled, running)(items);

/** Folds a list again and again. What stands before the first item that changed stays the same objects. */
export function createStepFolder(scheduled: boolean, running: boolean) {
  let known: readonly TranscriptItem[] = [];
  let entries: readonly ItemEntry[] = [];

  /** How many entries hold only items before this one, and how many items they hold. */
  function unchangedBefore(index: number) {
    let count = entries.length;
    let start = known.length;
    // The steps in front of a changed item may make one run with it.
    while (count > 0 && (start > index || isGroupableStep(known[start - 1] as TranscriptItem, scheduled))) {
      count -= 1;
      start -= sizeOf(entries[count] as ItemEntry);
    }
    return { count, start };
  }

  return (items: readonly TranscriptItem[]): readonly ItemEntry[] => {
    let same = 0;
    while (same < known.length && known[same] === items[same]) same += 1;
    const { count, start } = unchangedBefore(same);
    const next = entries.slice(0, count);
    let steps: StepItem[] = [];
    for (let index = start; index < items.length; index += 1) {
      const item = items[index] as TranscriptItem;
      if (isGroupableStep(item, scheduled)) {
        steps.push(item);
        continue;
      }
      groupStepRun(next, steps, false);
      steps = [];
      next.push({ type: "item", item });
    }
    groupStepRun(next, steps, running);
    known = items;
    entries = next;
    return next;
  };
}

const sizeOf = (entry: ItemEntry): number => (entry.type === "item" ? 1 : entry.steps.length);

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
