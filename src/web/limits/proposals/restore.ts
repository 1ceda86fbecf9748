import { reportHandledError } from "@mivo/shared/report/handled";

/** Takes one write back; false where that cannot be done. */
export type RestoreStep = () => Promise<boolean>;

/** Undoes writes, the newest first. One that cannot be undone does not keep the others from it. */
export async function runRestoreSteps(
  steps: readonly RestoreStep[],
  isActive: () => boolean,
): Promise<boolean> {
  let isRestored = true;
  for (const step of steps.toReversed()) {
    if (!isActive()) return false;
    try {
      if (!(await step())) isRestored = false;
    } catch (error) {
      reportHandledError(error, { site: "limits.proposal-restore" });
      isRestored = false;
    }
  }
  return isRestored && isActive();
}
