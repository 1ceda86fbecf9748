/*
 * Shows which trained tasks have a schedule in one project, coworker by coworker. The tab first
 * tests the trained tasks of everybody to choose between the list and the empty text. Then it
 * draws one `ProjectScheduleRow` for each coworker, which reads that coworker's own tasks and
 * keeps those that pass the same `projectSchedule` test. The run button and the schedule row share
 * one callback for starting a task in this project.
 */
import { projectSchedule } from "@mivo/shared/records/task-schedules";
import { useI18n } from "../i18n/use-i18n";
import { trainedTaskHash } from "../router/hashes";
import { useCoworkers, useTrainedTasks } from "../stores/records";
import { type TaskItem, useCoworkerTasks } from "../tasks/coworker-tasks";
import { RunNowButton, runTaskIn, useOpenProjects } from "../tasks/views/run-task";
import { TaskScheduleRow } from "../tasks/views/schedule-row";
import { useListFocus } from "../ui/list-focus";
import { NavLink } from "../ui/nav-link";
import { LIST_CARD_CLASSES } from "../ui/page-classes";

interface ProjectSchedulesTabProps {
  readonly projectId: string;
}

/** What runs on its own in the project. */
export function ProjectSchedulesTab({ projectId }: ProjectSchedulesTabProps) {
  const { text } = useI18n();
  const coworkers = useCoworkers();
  // Asked here because the tasks of a coworker are read only inside the rows, too late to choose
  // between the list and the empty text. Keep the test the same as the filter in
  // `ProjectScheduleRow`, or the two disagree.
  const isAny = useTrainedTasks().some(({ value }) => projectSchedule(value, projectId));
  return (
    <div ref={useListFocus()} className="flex flex-col gap-space-16">
      <p className="text-pretty text-secondary">{text("project.schedules.intro")}</p>
      {isAny ? (
        <ul aria-label={text("project.channel.schedules")} className={LIST_CARD_CLASSES}>
          {coworkers.map(({ id, value: { name } }) => (
            <ProjectScheduleRow key={id} coworker={{ id, name }} projectId={projectId} />
          ))}
        </ul>
      ) : (
        <p className="text-secondary">{text("project.schedules.empty")}</p>
      )}
    </div>
  );
}

interface ProjectScheduleRowProps extends ProjectSchedulesTabProps {
  readonly coworker: { readonly id: string; readonly name: string };
}

/** The scheduled tasks of one coworker. */
function ProjectScheduleRow({ coworker, projectId }: ProjectScheduleRowProps) {
  const { text } = useI18n();
  // A hook cannot be called in the loop over coworkers, which is why each coworker has a component
  // for this read.
  const { items } = useCoworkerTasks(coworker.id);
  const isOpen = useOpenProjects().some(({ id }) => id === projectId);
  const run = (item: TaskItem) => runTaskIn(text, item, projectId);
  // Gives one list item for each matching task, without a wrapper, since the parent holds the
  // `ul`. A coworker with three tasks, one of them scheduled here, adds one item; a coworker with
  // none adds nothing.
  return items
    .filter(({ task }) => projectSchedule(task, projectId))
    .map((item) => (
      <li key={item.id} className="flex flex-col gap-space-4 p-space-14">
        <div className="flex items-start gap-space-8">
          <span className="flex min-w-0 flex-1 flex-wrap items-baseline gap-x-space-8">
            <NavLink
              href={trainedTaskHash(coworker.id, item.id)}
              track="shell.open.task"
              className="wrap-anywhere font-semibold underline-offset-2 hover:underline"
            >
              {item.name}
            </NavLink>
            <span className="text-secondary text-small">{coworker.name}</span>
          </span>
          <RunNowButton task={item.name} disabled={!isOpen} onClick={() => run(item)} />
        </div>
        <TaskScheduleRow showNext item={item} place={projectId} onRun={run} />
      </li>
    ));
}
