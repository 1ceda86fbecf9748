import type { ReactNode } from "react";
import { useTeachTask } from "../../actions/teach-chat";
import { MarkdownText, useMarkdownLabels } from "../../chat/markdown/text";
import { useI18n } from "../../i18n/use-i18n";
import { COWORKERS_HASH, coworkerHash, trainedTaskHash } from "../../router/hashes";
import { useTablesLoaded } from "../../stores/loaded";
import { type TaskItem, useCoworkerTasks } from "../../tasks/coworker-tasks";
import { scheduleLabel } from "../../tasks/schedule-text";
import { EmptyState } from "../../ui/empty-state";
import { Icon } from "../../ui/icon";
import { NavLink } from "../../ui/nav-link";
import { Breadcrumbs, PageHeader } from "../../ui/page-chrome";
import { PageColumn } from "./page-column";
import type { ProfileProps } from "./profile";

/** What the coworker has learned to do. */
export function TrainedTasksTab({ coworker: { id, value } }: ProfileProps) {
  const { text } = useI18n();
  const { items } = useCoworkerTasks(id);
  const { teach } = useTeachTask(id, value.name);
  if (!useTablesLoaded(["trained_tasks"])) return null;
  if (items.length === 0)
    return (
      <EmptyState
        pose="peeking"
        title={text("skills.empty.title", { agent: value.name })}
        body={text("skills.empty.body", { agent: value.name })}
        action={{ label: text("skills.teach.start"), track: "skills.teach.start", onClick: teach }}
      />
    );
  return (
    <section className="flex flex-col gap-space-12">
      <h2 className="font-strong text-subheading">{text("profile.layer.everywhere")}</h2>
      <ul className="divide-y divide-subtle rounded-lg border border-subtle bg-surface">
        {items.map((item) => (
          <TaskRow key={item.id} item={item} />
        ))}
      </ul>
    </section>
  );
}

function TaskRow({ item: { id, task, name, description } }: { readonly item: TaskItem }) {
  const i18n = useI18n();
  return (
    <li className="relative flex flex-col gap-space-4 px-space-14 py-space-12 has-focus-visible:outline-(length:--spacing-space-2) has-focus-visible:outline-focus-ring has-focus-visible:-outline-offset-2 hover:bg-raised">
      <NavLink
        href={trainedTaskHash(task.coworker_id, id)}
        track="shell.open.task"
        className="wrap-anywhere font-semibold outline-none after:absolute after:inset-0"
      >
        {name}
      </NavLink>
      {description && <p className="wrap-anywhere line-clamp-2 text-secondary text-small">{description}</p>}
      {task.schedules.map((schedule) => (
        <p
          key={`${schedule.project_id} ${schedule.folder} ${schedule.cron}`}
          className="flex items-center gap-space-6 text-caption text-secondary"
        >
          <Icon name={schedule.paused ? "pause" : "clock"} size={13} />
          {scheduleLabel(i18n, schedule)}
        </p>
      ))}
    </li>
  );
}

interface TrainedTaskPageProps extends ProfileProps {
  readonly taskId: string;
  /** Shows where there is no such task any more. */
  readonly otherwise: ReactNode;
}

/** How the coworker does one of its tasks. */
export function TrainedTaskPage({ coworker, taskId, otherwise }: TrainedTaskPageProps) {
  const { text } = useI18n();
  const item = useCoworkerTasks(coworker.id).items.find(({ id }) => id === taskId);
  if (!item) return otherwise;
  const { name, description, steps } = item;
  return (
    <PageColumn>
      <Breadcrumbs
        ancestors={[
          { href: COWORKERS_HASH, track: "coworkers.title", label: text("coworkers.title") },
          {
            href: coworkerHash(coworker.id, "tasks"),
            track: "shell.open.coworker",
            label: coworker.value.name,
          },
        ]}
        current={name}
      />
      <PageHeader title={name} description={description} meta={text("skills.detail.metaEverywhere")} />
      {steps.length > 0 && <TaskSteps steps={steps} />}
    </PageColumn>
  );
}

function TaskSteps({ steps }: Pick<TaskItem, "steps">) {
  const { text } = useI18n();
  const labels = useMarkdownLabels();
  return (
    <section className="flex flex-col gap-space-12 rounded-lg border border-subtle bg-surface p-space-16">
      <h2 className="font-strong text-subheading">{text("skills.draft.steps")}</h2>
      <ol className="flex list-decimal flex-col gap-space-8 pl-space-20 marker:text-secondary">
        {steps.map((step, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a step has nothing but its place.
          <li key={index} className="pl-space-4">
            <MarkdownText text={step} labels={labels} />
          </li>
        ))}
      </ol>
    </section>
  );
}
