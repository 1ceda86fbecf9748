import type { TaskItem } from "../../tasks/coworker-tasks";
import { firstSentence } from "../../tasks/skill-file";

/** What the chat's coworker has learned to do. */
export function TasksPanel({
  title,
  items,
}: {
  readonly title: string;
  readonly items: readonly TaskItem[];
}) {
  return (
    <div className="mx-auto flex max-w-measure flex-col gap-space-12 p-space-16 text-small">
      <h2 className="font-semibold text-secondary">{title}</h2>
      <ul className="flex flex-col gap-space-12">
        {items.map(({ id, name, description }) => (
          <li key={id} className="flex min-w-0 flex-col gap-space-2">
            <span className="wrap-anywhere font-semibold">{name}</span>
            {description !== null && firstSentence(description) !== name && (
              <span className="wrap-anywhere text-secondary">{description}</span>
            )}
          </li>
        ))}
      </ul>
    </div>
  );
}
