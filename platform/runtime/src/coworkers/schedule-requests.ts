import {
  pauseProjectSchedule,
  projectSchedule,
  removeProjectSchedule,
  replaceProjectSchedule,
  resumeProjectSchedule,
} from "@mivo/shared/records/task-schedules";
import type { ProjectSchedule, Recurrence, TrainedTask } from "@mivo/shared/records/trained-task";
import { REJECTED, type ScheduleRequest, type StateResult } from "@mivo/shared/runtime/state-requests";
import type { RuntimeContext } from "../context";

/** Where a session's coworker works: in a project, or in a folder outside of all. */
export type SchedulingPlace =
  { readonly project_id: string } | { readonly project_id: null; readonly folder: string };

/** Where a task of the session's coworker is to run, unless somebody says otherwise; null where that has to be said. */
export function placeOfSession(
  context: RuntimeContext,
  session: string,
  skill: string,
): SchedulingPlace | null {
  const { records, sessions } = context;
  const chat = sessions.placeOf(session);
  if (!chat) return null;
  if (chat.project_id !== null) return { project_id: chat.project_id };
  const record = records.read("chats", chat.id)?.value;
  const folder = record?.folder ?? sessions.status(session)?.cwd;
  // A chat about a change works in the coworker's own folder, and a task gets another time there, not another place.
  if (record?.training === "change") {
    const known = records.known("trained_tasks", { coworker_id: chat.coworker_id });
    const schedules = known.find(({ value }) => value.skill === skill)?.value.schedules ?? [];
    const wanted = record.change_context?.folder;
    const named = schedules.filter((schedule) => wanted !== undefined && schedule.folder === wanted);
    const [schedule, ...others] = named.length > 0 ? named : schedules;
    if (others.length > 0) return null;
    if (schedule?.folder !== undefined) return { project_id: null, folder: schedule.folder };
    if (schedule?.project_id) return { project_id: schedule.project_id };
  }
  return folder === undefined ? null : { project_id: null, folder };
}

/** A new schedule counts from now on, also where it replaces another. */
export const newSchedule = (
  { cron, label }: Recurrence,
  place: SchedulingPlace,
  now: number,
): ProjectSchedule => ({
  cron,
  label,
  ...place,
  paused: false,
  last_run_at: new Date(now).toISOString(),
});

/** Changes when one of the coworker's tasks runs, in the place where the session works. */
export function changeSchedule(
  context: RuntimeContext,
  session: string,
  request: ScheduleRequest,
): StateResult {
  const { id, skill } = request;
  const rejected = (reason: string): StateResult => ({ id, status: "rejected", reason });
  const { records, sessions } = context;
  const coworker_id = sessions.placeOf(session)?.coworker_id;
  if (coworker_id === undefined) return rejected(REJECTED.task);
  const place = placeOfSession(context, session, skill);
  if (!place)
    return rejected("The task runs in several places: ask for which one, and save the task with that target");
  const appliesHere = ({ project_id }: TrainedTask) => project_id === null || project_id === place.project_id;
  const task = records
    .known("trained_tasks", { coworker_id })
    .find(({ value }) => value.skill === skill && appliesHere(value));
  if (!task) return rejected(REJECTED.task);

  const now = context.now();
  if (request.action === "set") {
    const checked = context.schedules.check(request.schedule.cron);
    if (!checked.valid) return rejected(checked.error);
    const schedule = newSchedule(request.schedule, place, now);
    records.write("trained_tasks", task.id, replaceProjectSchedule(task.value, place.project_id, schedule));
    return { id, status: "applied", next_run_at: checked.next_run_at };
  }
  const current = projectSchedule(task.value, place.project_id);
  if (!current) return rejected("The task has no schedule here");
  const next = CHANGES[request.action](task.value, place.project_id, new Date(now));
  if (next !== task.value) records.write("trained_tasks", task.id, next);
  const runs = request.action === "resume" ? context.schedules.check(current.cron) : null;
  return { id, status: "applied", ...(runs?.valid && { next_run_at: runs.next_run_at }) };
}

const CHANGES = {
  pause: pauseProjectSchedule,
  resume: resumeProjectSchedule,
  remove: removeProjectSchedule,
};
