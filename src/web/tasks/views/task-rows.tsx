/*
 * Draws tasks in two shapes: tiles that run a task through a callback from the parent, and list
 * rows that show current schedules and carry their own run button. Both use `TaskLink`, whose
 * invisible overlay makes the surrounding box clickable, and `LINKED_BOX`, which gives that box
 * its hover and focus look. The overlay fills the nearest positioned ancestor, so the box has to
 * be `relative`, and so do the buttons that must stay clickable above it.
 */
import { schedulesNow } from "@mivo/shared/records/task-schedules";
import type { ReactNode } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { trainedTaskHash } from "../../router/hashes";
import { Icon } from "../../ui/icon";
import { NavLink } from "../../ui/nav-link";
import type { TaskItem } from "../coworker-tasks";
import { scheduleLabel } from "../schedule-text";
import { firstSentence } from "../skill-file";
import { RunNowButton, RunTaskButton, useOpenProjects } from "./run-task";

/** A task without a name goes by its description, which need not stand there twice. */
const descriptionOf = ({ name, description }: TaskItem): string | null =>
  description !== null && firstSentence(description) !== name ? description : null;

/** Names a task. All of the box around it leads to the task's page. */
function TaskLink({ item }: { readonly item: TaskItem }) {
  // When the name equals the description's first sentence, the whole description is dropped, later
  // sentences included. Null therefore means either no description or one that would repeat the
  // name.
  const description = descriptionOf(item);
  return (
    <span className="flex min-w-0 flex-1 flex-col gap-space-2">
      <NavLink
        href={trainedTaskHash(item.task.coworker_id, item.id)}
        track="shell.open.task"
        className="wrap-anywhere font-semibold outline-none after:absolute after:inset-0"
      >
        {item.name}
      </NavLink>
      {description !== null && (
        <span className="wrap-anywhere line-clamp-2 text-secondary text-small">{description}</span>
      )}
    </span>
  );
}

/**
 * The link removes its own outline, so the box draws the focus ring when an `a` inside it has
 * visible focus. Focus on the run button does not trigger it. The class list does not set
 * `relative`; a box that uses it has to add that itself.
 */
const LINKED_BOX =
  "has-[a:focus-visible]:outline-(length:--spacing-space-2) has-[a:focus-visible]:outline-focus-ring has-[a:focus-visible]:-outline-offset-2 hover:bg-raised";

interface TrainedTaskRowProps {
  readonly item: TaskItem;
  /**
   * Receives the item of the clicked tile, so one handler can serve a whole list.
   */
  readonly onRun: (item: TaskItem) => void;
  readonly disabled?: boolean | undefined;
  /** Stands below the task. */
  readonly children?: ReactNode;
}

/** A task as a tile, from which it can be run. */
export function TrainedTaskRow({ item, onRun, disabled, children }: TrainedTaskRowProps) {
  // The strip for `children` is in the markup even without any; `empty:hidden` then removes it
  // along with its border. The link's box is the inner `relative` div, so clicks on the strip do
  // not open the task.
  return (
    <li className="flex min-w-0 flex-col overflow-hidden rounded-lg border border-subtle bg-surface text-left">
      <div
        className={`relative flex flex-1 items-start gap-space-8 py-space-10 pr-space-8 pl-space-14 ${LINKED_BOX}`}
      >
        <TaskLink item={item} />
        <span className="relative">
          <RunNowButton task={item.name} disabled={disabled} onClick={() => onRun(item)} />
        </span>
      </div>
      <div className="border-subtle border-t py-space-8 pr-space-8 pl-space-14 empty:hidden">{children}</div>
    </li>
  );
}

interface TaskQuickStartsProps {
  readonly items: readonly TaskItem[];
  readonly disabled?: boolean;
  readonly onRun: (item: TaskItem) => void;
}

/** What a coworker can be asked to do right away. */
export function TaskQuickStarts({ items, disabled, onRun }: TaskQuickStartsProps) {
  // Returns nothing for an empty list, so no empty grid takes up space in the parent's layout.
  if (items.length === 0) return null;
  // The grid fits as many equal columns as the width allows. `min(100%, …)` keeps a column from
  // being wider than a container narrower than the usual minimum.
  return (
    <ul className="grid w-full grid-cols-[repeat(auto-fit,minmax(min(100%,var(--spacing-aside)),1fr))] gap-space-12">
      {items.map((item) => (
        <TrainedTaskRow key={item.id} item={item} disabled={disabled} onRun={onRun} />
      ))}
    </ul>
  );
}

/** A task in a coworker's list of them. */
export function TaskListRow({ item }: { readonly item: TaskItem }) {
  const i18n = useI18n();
  // Narrows the task's schedules with the help of the open projects before drawing them. Project
  // and folder together form the key of a badge, so two schedules in the result must differ in at
  // least one of them.
  const schedules = schedulesNow(item.task.schedules, useOpenProjects());
  return (
    <li className={`relative flex items-start gap-space-12 px-space-14 py-space-12 ${LINKED_BOX}`}>
      <div className="flex min-w-0 flex-1 flex-col gap-space-8">
        <TaskLink item={item} />
        {schedules.length > 0 && (
          <ul className="flex flex-wrap gap-space-6">
            {schedules.map((schedule) => (
              <li
                key={`${schedule.project_id} ${schedule.folder}`}
                className={`inline-flex max-w-full items-center gap-space-6 rounded-full px-space-8 py-space-2 text-caption ${schedule.paused ? "border border-subtle text-secondary" : "border border-transparent bg-accent-soft text-accent-text"}`}
              >
                <Icon name={schedule.paused ? "pause" : "clock"} size={12} />
                <span className="truncate">{scheduleLabel(i18n, schedule)}</span>
              </li>
            ))}
          </ul>
        )}
      </div>
      <span className="relative">
        <RunTaskButton compact item={item} />
      </span>
    </li>
  );
}
