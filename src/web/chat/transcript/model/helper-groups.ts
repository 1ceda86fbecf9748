import type { HelperGroup, PermissionRecord, StepItem, TranscriptItem } from "./model";

/** What a helper did, in the item of the step that started it. `ask`: what it waits for. */
export function helperGroup(
  { key, seq, step, permission }: StepItem,
  work: readonly TranscriptItem[],
  ask: PermissionRecord | null,
): HelperGroup {
  const ownPermission: readonly TranscriptItem[] =
    permission && !permission.pending
      ? [{ type: "permission", key: `permission-${key}`, seq, permission }]
      : [];
  return {
    step,
    task: step.title?.type === "helper" ? step.title.task : null,
    items: [...ownPermission, ...work],
    ask: ask ?? (permission?.pending ? permission : null),
  };
}

export type HelperGroupState = "working" | "waiting" | "done" | "stopped" | "failed";

export function helperGroupState({ ask, step }: Pick<HelperGroup, "ask" | "step">): HelperGroupState {
  if (ask?.pending) return "waiting";
  if (step.endedAs) return step.endedAs;
  if (step.result === null) return "working";
  return step.failed ? "failed" : "done";
}
