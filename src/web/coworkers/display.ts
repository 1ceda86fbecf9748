import type { HardLimit } from "@mivo/shared/records/hard-limit";
import type { TrainedTask } from "@mivo/shared/records/trained-task";
import type { I18n } from "../i18n/use-i18n";

/** How many tasks a coworker knows, and how many of them run by themselves. */
export type RosterTaskSummary =
  | { readonly kind: "none" }
  | { readonly kind: "tasks"; readonly count: number }
  | { readonly kind: "scheduled"; readonly count: number; readonly scheduled: number };

export function rosterTaskSummary(count: number, scheduled: number): RosterTaskSummary {
  if (count === 0) return { kind: "none" };
  return scheduled === 0 ? { kind: "tasks", count } : { kind: "scheduled", count, scheduled };
}

export function rosterTaskText(summary: RosterTaskSummary, text: I18n["text"]): string {
  switch (summary.kind) {
    case "none":
      return "";
    case "tasks":
      return text("coworkers.roster.tasks", { count: summary.count });
    case "scheduled":
      return text("coworkers.roster.tasksScheduled", { count: summary.count, scheduled: summary.scheduled });
  }
}

/** How many of these tasks have a schedule that runs. */
export const activeScheduleCount = (tasks: readonly Pick<TrainedTask, "schedules">[]): number =>
  tasks.filter(({ schedules }) => schedules.some(({ paused }) => !paused)).length;

/** Any of the names between the commas but the current one; "" where no other is left. */
export function pickRandomSuggestion(list: string, current = ""): string {
  const others = list
    .split(",")
    .map((name) => name.trim())
    .filter((name) => name !== "" && name !== current.trim());
  return others[Math.floor(Math.random() * others.length)] ?? "";
}

interface LimitRow {
  readonly id: string;
  readonly value: Pick<HardLimit, "coworker_id" | "text" | "mode">;
}

/** Lets a coworker name those limits that hold for it everywhere, where it wants them changed. */
export function limitIdsInstruction(limits: readonly LimitRow[], coworkerId: string): string {
  const named = limits
    .filter(({ value }) => value.coworker_id === coworkerId)
    .map(({ id, value: { text, mode = "enforced" } }) => ({ id, text, mode }));
  return `Use these record ids when proposing edits to your existing limits: ${JSON.stringify(named)}`;
}
