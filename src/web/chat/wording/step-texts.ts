import type { MessageKey } from "../../i18n/catalogs/en/index";
import type { PermissionDecision } from "../../stores/send-queue";
import type { ToolAsk } from "../tools/ask";
import type { ToolFacts } from "../tools/facts";
import type { FileRole, MivoStop, PermissionRecord, StepRecord } from "../transcript/model/model";

export const INTERNAL_STEP_KEYS = {
  instructions: "chat.internal.instructions",
  memory: "chat.internal.memory",
  skill: "chat.internal.skill",
  limit: "chat.internal.limit",
} as const satisfies Readonly<Record<FileRole, MessageKey>>;

/** Why Mivo's own protection stopped a command. */
export const LIMIT_BLOCK_DETAILS = {
  unresolved: "limits.blocked.unresolvedWriteDetail",
  limits: "limits.blocked.protectLimitsDetail",
  hard: "limits.blocked.protectHardLimitsDetail",
  elsewhere: "limits.blocked.elsewhereDetail",
  check: "limits.blocked.mivoCheckDetail",
} as const satisfies Readonly<Record<MivoStop, MessageKey>>;

/** Stands in a formatted text for a part that a view draws. */
export const STEP_SLOT_MARK = "\uE000";

export type StepState = "running" | "done" | "failed" | "stopped";

export function toolStepState({ result, failed, endedAs }: StepRecord): StepState {
  if (endedAs) return endedAs;
  if (result === null) return "running";
  return failed ? "failed" : "done";
}

/** What an unfolded step shows. */
export function stepDetailsText({ title, tool, result, stoppedByMivo, facts }: StepRecord): string {
  const items = result !== null && stoppedByMivo ? facts.items.filter((item) => item !== "") : [];
  const details = result ? [...items, result] : items;
  return [...(title || details.length === 0 ? [tool] : []), ...details].join("\n");
}

/** How a request for permission ended. */
export interface PermissionOutcome {
  /** The chat that started this one answered, not the person. */
  readonly parentAnswered?: true;
  /** Nobody answered before the turn ended, so the call never ran. */
  readonly unanswered?: true;
  readonly facts: ToolFacts;
  readonly ask: ToolAsk;
  readonly decision: PermissionDecision;
  readonly time: string;
  /** Mivo said no, because the work had finished. */
  readonly settled: boolean;
  /** The person said what to do instead. */
  readonly instructed: boolean;
}

/** The person said no, so the call never ran. */
export const isDeclined = ({
  decision,
  settled,
  parentAnswered,
  unanswered,
}: Pick<PermissionRecord, "decision" | "settled" | "parentAnswered" | "unanswered">): boolean =>
  decision === "deny" && !settled && !parentAnswered && !unanswered;

export function permissionOutcome(
  { facts, ask, decision, parentAnswered, unanswered, at, settled, instead }: PermissionRecord,
  formatTime: (date: Date) => string,
): PermissionOutcome | undefined {
  if (decision === null) return undefined;
  return {
    ...(parentAnswered && { parentAnswered }),
    ...(unanswered && { unanswered }),
    facts,
    ask,
    decision,
    time: formatTime(new Date(at)),
    settled,
    instructed: instead !== null,
  };
}

export function permissionStepKey({
  decision,
  settled,
  instructed,
}: Pick<PermissionOutcome, "decision" | "settled" | "instructed">) {
  if (decision === "allow") return "chat.step.approvedAt";
  if (settled) return "chat.step.settledAt";
  return instructed ? "chat.step.deniedInsteadAt" : "chat.step.deniedAt";
}
