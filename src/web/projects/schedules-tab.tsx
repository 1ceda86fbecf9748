import { useI18n } from "../i18n/use-i18n";
import { trainedTaskHash } from "../router/hashes";
import { useCoworkers, useTrainedTasks } from "../stores/records";
import { useCoworkerTasks } from "../tasks/coworker-tasks";
import { nextRunOf, useNextRuns } from "../tasks/next-runs";
import { scheduleWithNextRun } from "../tasks/schedule-text";
import { Icon } from "../ui/icon";
import { NavLink } from "../ui/nav-link";

interface ProjectSchedulesTabProps {
  readonly projectId: string;
}

/** What runs on its own in the project. */
export function ProjectSchedulesTab({ projectId }: ProjectSchedulesTabProps) {
  const { text } = useI18n();
  const coworkers = useCoworkers();
  const isAny = useTrainedTasks().some(({ value }) =>
    value.schedules.some((one) => one.folder === undefined && one.project_id === projectId),
  );
  return (
    <div className="flex flex-col gap-space-16">
      <p className="text-pretty text-secondary">{text("project.schedules.intro")}</p>
      {isAny ? (
        <ul
          aria-label={text("project.channel.schedules")}
          className="divide-y divide-subtle rounded-lg border border-subtle bg-surface"
        >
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
  const i18n = useI18n();
  const { items } = useCoworkerTasks(coworker.id);
  useNextRuns();
  return items.map(({ id, name, task }) => {
    const schedule = task.schedules.find((one) => one.folder === undefined && one.project_id === projectId);
    return (
      schedule && (
        <li
          key={id}
          className="relative flex flex-col gap-space-4 p-space-14 has-focus-visible:outline-(length:--spacing-space-2) has-focus-visible:outline-focus-ring has-focus-visible:-outline-offset-2 hover:bg-raised"
        >
          <span className="flex min-w-0 flex-wrap items-baseline gap-x-space-8">
            <NavLink
              href={trainedTaskHash(coworker.id, id)}
              track="shell.open.task"
              className="wrap-anywhere font-semibold outline-none after:absolute after:inset-0"
            >
              {name}
            </NavLink>
            <span className="text-secondary text-small">{coworker.name}</span>
          </span>
          <span className="flex items-center gap-space-6 text-secondary text-small">
            <Icon name="clock" size={14} />
            <span className="wrap-anywhere min-w-0">
              {scheduleWithNextRun(i18n, schedule, nextRunOf(schedule.cron), new Date())}
            </span>
          </span>
        </li>
      )
    );
  });
}
