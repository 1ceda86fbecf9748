import {
  pauseProjectSchedule,
  projectSchedule,
  removeProjectSchedule,
  resumeProjectSchedule,
  type SchedulePlace,
} from "@mivo/shared/records/task-schedules";
import type { ProjectSchedule, TrainedTask } from "@mivo/shared/records/trained-task";
import { featureOff } from "../device/bridge";
import { changeHash } from "../router/hashes";
import { navigate } from "../router/router";
import { saveRecordOutcome } from "../stores/record-write";
import { toggleErrorToast } from "../ui/toasts";
import type { TaskItem } from "./coworker-tasks";
import { useLoginPromptTrigger } from "./start-at-login";

interface TaskSchedule {
  readonly schedule: ProjectSchedule | null;
  /** The time is the coworker's to change, in a chat. */
  readonly canAskToChange: boolean;
  /** Pauses the schedule, or has it go on. Says whether that was saved, like `remove`. */
  readonly toggle: () => Promise<boolean>;
  readonly remove: () => Promise<boolean>;
}

/** A task's schedule in a project, or with null the one outside projects. */
export function useTaskSchedule(
  { id, task }: Pick<TaskItem, "id" | "task">,
  place: SchedulePlace,
): TaskSchedule {
  const offerStartAtLogin = useLoginPromptTrigger();
  const schedule = projectSchedule(task, place);

  async function save(next: TrainedTask, done?: () => void): Promise<boolean> {
    const isSaved = (await saveRecordOutcome("trained_tasks", id, next, task)) === "saved";
    toggleErrorToast(
      isSaved,
      { key: "skills.schedule.saveFailedTitle" },
      {
        key: `schedule:${id}`,
        detail: { key: "skills.schedule.saveFailed" },
        retry: () => void save(next, done),
      },
    );
    if (isSaved) done?.();
    return isSaved;
  }
  return {
    schedule,
    canAskToChange: !featureOff("coworkerFolders"),
    toggle: () =>
      schedule?.paused
        ? save(resumeProjectSchedule(task, place, new Date()), offerStartAtLogin ?? undefined)
        : save(pauseProjectSchedule(task, place)),
    remove: () => save(removeProjectSchedule(task, place)),
  };
}

/** Opens a chat in which the coworker sets the time of the task. */
export function askToSchedule({ name, task }: TaskItem, place: SchedulePlace): void {
  const folder = place === null ? projectSchedule(task, null)?.folder : undefined;
  const context = {
    task: name,
    skill: task.skill,
    ...(place !== null && { projectId: place }),
    ...(folder !== undefined && { folder }),
  };
  navigate(changeHash(task.coworker_id, context));
}
