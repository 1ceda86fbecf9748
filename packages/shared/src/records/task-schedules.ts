import { structurallyEqual } from "../values/equality";
import { mergeRecordValue, type RecordFields } from "./merge";
import { type ProjectSchedule, TaskSchedulesSchema, type TrainedTask } from "./trained-task";

// A task has one schedule in each project, and one outside projects, which names the folder that it runs in.

/** The project of a schedule; null outside projects. */
export type SchedulePlace = string | null;

const isIn = (place: SchedulePlace) => (schedule: ProjectSchedule) =>
  place === null
    ? schedule.folder !== undefined
    : schedule.folder === undefined && schedule.project_id === place;

export const projectSchedule = ({ schedules }: Pick<TrainedTask, "schedules">, place: SchedulePlace) =>
  schedules.find(isIn(place)) ?? null;

export const removeProjectSchedule = (task: TrainedTask, place: SchedulePlace): TrainedTask => ({
  ...task,
  schedules: task.schedules.filter((schedule) => !isIn(place)(schedule)),
});

/** The task with another schedule there, behind the others. */
export const replaceProjectSchedule = (
  task: TrainedTask,
  place: SchedulePlace,
  schedule: ProjectSchedule,
): TrainedTask => ({
  ...task,
  schedules: [...removeProjectSchedule(task, place).schedules, { ...schedule, project_id: place }],
});

export function pauseProjectSchedule(task: TrainedTask, place: SchedulePlace): TrainedTask {
  const schedule = projectSchedule(task, place);
  return schedule ? replaceProjectSchedule(task, place, { ...schedule, paused: true }) : task;
}

/** What it would have run while it was paused is not made up for. */
export function resumeProjectSchedule(task: TrainedTask, place: SchedulePlace, now: Date): TrainedTask {
  const schedule = projectSchedule(task, place);
  if (!schedule?.paused) return task;
  return replaceProjectSchedule(task, place, { ...schedule, paused: false, last_run_at: now.toISOString() });
}

const placeOf = ({ folder, project_id }: ProjectSchedule): SchedulePlace =>
  folder === undefined ? project_id : null;

/** The stored task with what the local writer changed; each schedule is merged by itself. */
export function mergeTaskValue(
  base: RecordFields | undefined,
  local: RecordFields,
  server: RecordFields,
): RecordFields {
  const merged = mergeRecordValue(base, local, server);
  const schedules = [base ?? server, local, server].map(
    (value) => TaskSchedulesSchema.safeParse(value.schedules).data,
  );
  const [before, ours, theirs] = schedules;
  if (!before || !ours || !theirs || structurallyEqual(before, theirs)) return merged;
  return { ...merged, schedules: mergeSchedules(before, ours, theirs) };
}

type Schedules = readonly ProjectSchedule[];

function mergeSchedules(before: Schedules, ours: Schedules, theirs: Schedules): Schedules {
  const find = (schedules: Schedules, place: SchedulePlace) =>
    schedules.find((schedule) => placeOf(schedule) === place);
  const isTouched = (place: SchedulePlace) => !structurallyEqual(find(before, place), find(ours, place));
  const kept = theirs.filter((schedule) => {
    const place = placeOf(schedule);
    if (!isTouched(place)) return true;
    // Whoever took it away did not know that it was to run at another time.
    return !find(ours, place) && find(before, place)?.cron !== schedule.cron;
  });
  const changed = ours.flatMap((schedule) => {
    const place = placeOf(schedule);
    const [known, stored] = [find(before, place), find(theirs, place)];
    if (!isTouched(place) || (known && !stored)) return [];
    return [stored ? (mergeRecordValue(known, schedule, stored) as ProjectSchedule) : schedule];
  });
  return [...kept, ...changed];
}

/** Schedules as they work now: those of a project that is put away rest until it is back. */
export const schedulesNow = (
  schedules: readonly ProjectSchedule[],
  openProjects: readonly { readonly id: string }[],
): ProjectSchedule[] =>
  schedules.map((schedule) => {
    const { folder, project_id } = schedule;
    const isOpen = folder !== undefined || openProjects.some(({ id }) => id === project_id);
    return isOpen ? schedule : { ...schedule, paused: true };
  });
