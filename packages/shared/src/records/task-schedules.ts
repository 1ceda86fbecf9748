import type { ProjectSchedule, TrainedTask } from "./trained-task";

// A task has one schedule in each project, and one outside projects, which names the folder that it runs in.

/** The project of a schedule; null outside projects. */
export type SchedulePlace = string | null;

const isIn = (place: SchedulePlace) => (schedule: ProjectSchedule) =>
  place === null
    ? schedule.folder !== undefined
    : schedule.folder === undefined && schedule.project_id === place;

export const scheduleIn = ({ schedules }: Pick<TrainedTask, "schedules">, place: SchedulePlace) =>
  schedules.find(isIn(place)) ?? null;

/** The task with another schedule there, behind the others; null takes it away. */
export const withSchedule = (
  task: TrainedTask,
  place: SchedulePlace,
  schedule: ProjectSchedule | null,
): TrainedTask => ({
  ...task,
  schedules: [
    ...task.schedules.filter((other) => !isIn(place)(other)),
    ...(schedule ? [{ ...schedule, project_id: place }] : []),
  ],
});

export function withSchedulePaused(task: TrainedTask, place: SchedulePlace): TrainedTask {
  const schedule = scheduleIn(task, place);
  return schedule ? withSchedule(task, place, { ...schedule, paused: true }) : task;
}

/** What it would have run while it was paused is not made up for. */
export function withScheduleResumed(task: TrainedTask, place: SchedulePlace, now: Date): TrainedTask {
  const schedule = scheduleIn(task, place);
  if (!schedule?.paused) return task;
  return withSchedule(task, place, { ...schedule, paused: false, last_run_at: now.toISOString() });
}
