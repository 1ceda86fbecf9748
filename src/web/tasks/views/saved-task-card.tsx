/*
 * Shows a line in a chat saying that a coworker learned a task, with a link to the task and a
 * button to remove it. The card holds no state and removes nothing itself.
 */
import { useI18n } from "../../i18n/use-i18n";
import { trainedTaskHash } from "../../router/hashes";
import { BaseButton, LINK_BUTTON_CLASSES } from "../../ui/button";
import { Icon } from "../../ui/icon";
import { NavLink } from "../../ui/nav-link";
import type { TaskItem } from "../coworker-tasks";

interface SavedTaskCardProps {
  /**
   * Its name fills the sentence, while its id and its task's coworker_id together make the address
   * of the link.
   */
  readonly item: TaskItem;
  /** The coworker's name. */
  readonly agent: string;
  /**
   * Called straight from the click. The card asks for no confirmation and stays until its parent
   * stops rendering it, so both are up to the caller.
   */
  readonly onRemove: () => void;
}

/** Tells in a chat that the coworker has learned a task there. */
export function SavedTaskCard({ item, agent, onRemove }: SavedTaskCardProps) {
  const { text } = useI18n();
  // Where space is short, the link and the button wrap together below the sentence, as they share
  // one span.
  return (
    <div className="flex flex-wrap items-center gap-x-space-14 gap-y-space-4 rounded-lg border border-subtle bg-surface px-space-14 py-space-10 text-small">
      <p className="flex min-w-0 flex-1 basis-aside gap-space-8">
        <span className="flex h-lh items-center text-accent-text">
          <Icon name="sparkles" />
        </span>
        <span className="wrap-anywhere min-w-0">{text("skills.saved.line", { agent, task: item.name })}</span>
      </p>
      <span className="flex items-center gap-space-14">
        <NavLink
          href={trainedTaskHash(item.task.coworker_id, item.id)}
          track="skills.saved.open"
          className={LINK_BUTTON_CLASSES}
        >
          {text("skills.saved.open")}
        </NavLink>
        <BaseButton
          track="skills.saved.remove"
          onClick={onRemove}
          className="font-semibold text-secondary text-small underline underline-offset-2 hover:text-primary disabled:text-disabled"
        >
          {text("skills.saved.remove")}
        </BaseButton>
      </span>
    </div>
  );
}
