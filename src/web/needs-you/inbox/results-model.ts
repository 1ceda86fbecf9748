import { projectSchedule, type SchedulePlace } from "@mivo/shared/records/task-schedules";
import type { ProjectSchedule } from "@mivo/shared/records/trained-task";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { shownChatTitle } from "../../stores/chat-title";
import type { ChatViewRow } from "../../stores/chats-view";
import type { RecordRow } from "../../stores/records";
import { statusTime } from "../pending";
import type { PreviewResult } from "../preview";

/** A run of a trained task that has ended, and that the person has not looked at. */
export interface ScheduledResult extends Omit<PreviewResult, "project" | "schedule" | "summary"> {
  /** Null for a run outside projects. */
  readonly project: string | null;
  /** The session in which the run ended. */
  readonly activeSessionId: string;
  /** Null where the task runs on no schedule there any more. */
  readonly schedule: ProjectSchedule | null;
}

/** The runs whose results the person has not seen; which of them have ended, their sessions tell. */
export const unseenRuns = (chats: readonly ChatViewRow[]): readonly ChatViewRow[] =>
  chats.filter(({ value }) => value.trained_task_id !== null && !value.archived && !value.result_seen);

export function resultSchedule(
  tasks: readonly RecordRow<"trained_tasks">[],
  taskId: string | null,
  projectId: SchedulePlace,
): ProjectSchedule | null {
  const task = tasks.find(({ id }) => id === taskId);
  return task ? projectSchedule(task.value, projectId) : null;
}

interface ResultSources {
  readonly runs: readonly ChatViewRow[];
  readonly coworkers: readonly RecordRow<"coworkers">[];
  readonly projects: readonly RecordRow<"projects">[];
  readonly tasks: readonly RecordRow<"trained_tasks">[];
  /** Of the runs' sessions, in the order of the runs. */
  readonly statuses: readonly (SessionStatus | undefined)[];
}

/** The latest first. */
export function collectScheduledResults(sources: ResultSources): readonly ScheduledResult[] {
  const { runs, coworkers, projects, tasks, statuses } = sources;
  return runs
    .flatMap(({ id, value }, index) => {
      const status = statuses[index];
      const agent = coworkers.find((coworker) => coworker.id === value.coworker_id)?.value.name;
      const { project_id } = value;
      const project = project_id === null ? null : projects.find(({ id }) => id === project_id)?.value.name;
      if (status?.state !== "done" || status.unfinished || status.turns === 0) return [];
      if (agent === undefined || project === undefined) return [];
      return [
        {
          sessionId: id,
          activeSessionId: value.active_session_id,
          agent,
          project,
          task: shownChatTitle(value.title),
          schedule: resultSchedule(tasks, value.trained_task_id, project_id),
          at: statusTime(status),
          late: value.ran_late === true,
        },
      ];
    })
    .toSorted((a, b) => b.at - a.at);
}
