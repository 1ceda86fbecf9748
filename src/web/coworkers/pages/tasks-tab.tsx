/*
 * Renders a coworker's tasks in two views: a tab that lists them, and a page for a single one.
 * Both get the tasks from useCoworkerTasks with the coworker's id, so the page finds its task in
 * the same list that the tab draws its rows from. The tab waits for the task table and offers
 * teaching where the list is empty. The page gives way to what its caller passed as `otherwise`
 * when the id is not in the list, and hands the steps to a small numbered list of its own.
 */
import type { ReactNode } from "react";
import { useTeachTask } from "../../actions/teach-chat";
import { MarkdownText, useMarkdownLabels } from "../../chat/markdown/text";
import { useI18n } from "../../i18n/use-i18n";
import { BrowseMarketplaceButton } from "../../marketplace/browse-button";
import { InstalledFromLine } from "../../marketplace/installed-from";
import { COWORKERS_HASH, coworkerRoute } from "../../router/hashes";
import { useTablesLoaded } from "../../stores/loaded";
import { type TaskItem, useCoworkerTasks } from "../../tasks/coworker-tasks";
import { DuplicateTaskDialog } from "../../tasks/views/duplicate-tasks";
import { RecentRunsList } from "../../tasks/views/recent-runs";
import { TaskScheduleSection } from "../../tasks/views/schedule-section";
import { TaskDetailHeader } from "../../tasks/views/task-page-header";
import { TaskListRow } from "../../tasks/views/task-rows";
import { EmptyState } from "../../ui/empty-state";
import { Breadcrumbs } from "../../ui/page-chrome";
import { LIST_CARD_CLASSES } from "../../ui/page-classes";
import { PageColumn } from "./page-column";
import type { ProfileProps } from "./profile";

/** What the coworker has learned to do. */
export function TrainedTasksTab({ coworker: { id, value } }: ProfileProps) {
  const { text } = useI18n();
  const { items } = useCoworkerTasks(id);
  const { teach } = useTeachTask(id, value.name);
  // Until the table has loaded, an empty list says nothing about the coworker, so nothing is
  // drawn; otherwise the invitation to teach could flash up for somebody who has tasks. The return
  // comes after the last hook of this component, which keeps the order of hooks the same on each
  // render.
  if (!useTablesLoaded(["trained_tasks"])) return null;
  if (items.length === 0)
    return (
      <div className="flex flex-col items-center gap-space-8">
        <EmptyState
          pose="peeking"
          title={text("skills.empty.title", { agent: value.name })}
          body={text("skills.empty.body", { agent: value.name })}
          action={{ label: text("skills.teach.start"), track: "skills.teach.start", onClick: teach }}
        />
        <BrowseMarketplaceButton variant="ghost" />
      </div>
    );
  return (
    <>
      <div className="flex flex-wrap items-center justify-between gap-space-12">
        <p className="min-w-0 flex-1 basis-aside text-pretty text-secondary">
          {text("skills.list.intro", { agent: value.name })}
        </p>
        <BrowseMarketplaceButton />
      </div>
      <DuplicateTaskDialog items={items} />
      <section className="flex flex-col gap-space-12">
        <h2 className="font-strong text-subheading">{text("profile.layer.everywhere")}</h2>
        <ul className={`${LIST_CARD_CLASSES} overflow-hidden`}>
          {items.map((item) => (
            <TaskListRow key={item.id} item={item} />
          ))}
        </ul>
      </section>
    </>
  );
}

interface TrainedTaskPageProps extends ProfileProps {
  readonly taskId: string;
  /** Shows where there is no such task any more. */
  readonly otherwise: ReactNode;
}

/** How the coworker does one of its tasks. */
export function TrainedTaskPage({ coworker, taskId, narrow, otherwise }: TrainedTaskPageProps) {
  const { text } = useI18n();
  // The task is looked up anew on each render, so one that has left the list turns the page into
  // `otherwise` the next time it renders.
  const item = useCoworkerTasks(coworker.id).items.find(({ id }) => id === taskId);
  if (!item) return otherwise;
  const { name, steps } = item;
  // Made here because it has two possible places below: inside the main column on a narrow screen,
  // or in an aside next to it. The two conditions exclude each other, so the runs show once.
  const runs = <RecentRunsList taskId={taskId} />;
  return (
    <PageColumn holds="table">
      <Breadcrumbs
        ancestors={[
          { href: COWORKERS_HASH, track: "coworkers.title", label: text("coworkers.title") },
          {
            href: coworkerRoute(coworker.id, "tasks"),
            track: "shell.open.coworker",
            label: coworker.value.name,
          },
        ]}
        current={name}
      />
      <TaskDetailHeader item={item} agent={coworker.value.name} />
      <div className="flex items-start gap-space-28">
        <div className="flex min-w-0 flex-1 flex-col gap-space-20">
          {steps.length > 0 && <TaskSteps steps={steps} />}
          {/* A person may have more projects than fit on the screen. */}
          {narrow && runs}
          <TaskScheduleSection item={item} coworker={coworker} />
          <InstalledFromLine recordId={taskId} />
        </div>
        {!narrow && <aside className="w-aside shrink-0">{runs}</aside>}
      </div>
    </PageColumn>
  );
}

/**
 * The numbers come from the ordered list itself, and each step's text is rendered as Markdown. The
 * caller leaves this section out when there are no steps, as its heading would otherwise stand
 * over an empty list.
 */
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
