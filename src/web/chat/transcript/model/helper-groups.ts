import type { HelperGroup, PermissionRecord, StepItem, TranscriptItem } from "./model";
import type { Remember } from "./remember";

/** The helper, by the call that started it, to whose work an item belongs. */
type HelperOf = (item: TranscriptItem) => string | null;

/** Moves the work of helpers into the item of the step that started them. */
export function groupHelperSteps(
  items: readonly TranscriptItem[],
  helperOf: HelperOf,
  remember: Remember,
): readonly TranscriptItem[] {
  const starts = items.filter(startsHelper);
  if (starts.length === 0) return items;
  const work = new Map(starts.map(({ step }) => [step.callId, [] as TranscriptItem[]]));
  const others = items.filter((item) => {
    const group = startsHelper(item) ? undefined : work.get(helperOf(item) ?? "");
    group?.push(item);
    return !group;
  });
  return others.map((item) => {
    if (!startsHelper(item)) return item;
    const group = work.get(item.step.callId) ?? [];
    return remember(item.step, [item, ...group], () => ({
      type: "helper",
      key: `helper-${item.key}`,
      seq: item.seq,
      helper: helperGroup(item, group),
    }));
  });
}

const startsHelper = (item: TranscriptItem): item is StepItem =>
  item.type === "step" && item.step.title?.type === "helper";

function helperGroup({ key, seq, step, permission }: StepItem, work: readonly TranscriptItem[]): HelperGroup {
  const ownPermission: readonly TranscriptItem[] =
    permission && !permission.pending
      ? [{ type: "permission", key: `permission-${key}`, seq, permission }]
      : [];
  const asks = work.flatMap((item) => (isPendingAsk(item) ? [item.permission] : []));
  const ownAsk = permission?.pending ? permission : null;
  return {
    step,
    task: step.title?.type === "helper" ? step.title.task : null,
    items: [...ownPermission, ...work.filter((item) => !isPendingAsk(item))],
    ask: asks.at(-1) ?? ownAsk,
  };
}

const isPendingAsk = (
  item: TranscriptItem,
): item is TranscriptItem & { readonly permission: PermissionRecord } =>
  item.type === "permission" && item.permission.pending;

export type HelperGroupState = "working" | "waiting" | "done" | "stopped" | "failed";

export function helperGroupState({ ask, step }: Pick<HelperGroup, "ask" | "step">): HelperGroupState {
  if (ask?.pending) return "waiting";
  if (step.endedAs) return step.endedAs;
  if (step.result === null) return "working";
  return step.failed ? "failed" : "done";
}
