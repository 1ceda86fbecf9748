import { expect, it } from "vitest";
import { mergeTaskValue } from "./task-schedules";
import type { ProjectSchedule } from "./trained-task";

const daily = (project_id: string | null, changes: Partial<ProjectSchedule> = {}): ProjectSchedule => ({
  cron: "0 9 * * *",
  label: "Daily",
  paused: false,
  last_run_at: "2027-01-04T09:00",
  project_id,
  ...(project_id === null && { folder: "/garden" }),
  ...changes,
});
const [shop, garden, personal] = [daily("shop"), daily("garden"), daily(null)];
const ran = { last_run_at: "2027-01-05T09:00" };
const later = { cron: "0 12 * * *", label: "At noon" };

it.each<
  [
    what: string,
    ours: readonly ProjectSchedule[],
    theirs: readonly ProjectSchedule[],
    merged: readonly ProjectSchedule[],
  ]
>([
  [
    "a pause, a run meanwhile and the time that another one got",
    [garden, personal, daily("shop", { paused: true })],
    [daily("shop", ran), daily("garden", later), personal],
    [daily("garden", later), personal, daily("shop", { ...ran, paused: true })],
  ],
  ["a removal although it ran", [garden, personal], [daily("shop", ran), garden], [garden]],
  [
    "the new time of a schedule that was removed",
    [garden, personal],
    [daily("shop", later), garden, personal],
    [daily("shop", later), garden, personal],
  ],
  [
    "the removal of a schedule that was paused",
    [shop, garden, daily(null, { paused: true })],
    [shop, garden, daily("farm")],
    [shop, garden, daily("farm")],
  ],
])("keeps %s", (_what, ours, theirs, schedules) => {
  const before = { skill: "count", schedules: [shop, garden, personal] };
  expect(
    mergeTaskValue(before, { skill: "count", schedules: ours }, { skill: "sum", schedules: theirs }),
  ).toEqual({ skill: "sum", schedules });
});
