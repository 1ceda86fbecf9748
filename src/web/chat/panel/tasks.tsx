import { useI18n } from "../../i18n/use-i18n";
import { trainedTaskHash } from "../../router/hashes";
import type { TaskItem } from "../../tasks/coworker-tasks";
import { firstSentence } from "../../tasks/skill-file";
import { TeachButtons } from "../../tasks/views/teach-buttons";
import { NavLink } from "../../ui/nav-link";

interface TasksPanelProps {
  /** The chat's coworker. */
  readonly coworkerId: string;
  readonly agent: string;
  readonly items: readonly TaskItem[];
}

/** What the chat's coworker has learned to do. */
export function TasksPanel({ coworkerId, agent, items }: TasksPanelProps) {
  const { text } = useI18n();
  return (
    <div className="mx-auto flex max-w-measure flex-col gap-space-16 p-space-16 text-small">
      <h2 className="font-semibold text-secondary">{text("chat.tasksPanel.title", { agent })}</h2>
      {items.length === 0 ? (
        <p className="text-pretty">{text("skills.empty.body", { agent })}</p>
      ) : (
        <ul className="flex flex-col gap-space-12">
          {items.map(({ id, name, description }) => (
            <li key={id} className="flex min-w-0 flex-col gap-space-2">
              <NavLink
                href={trainedTaskHash(coworkerId, id)}
                track="shell.open.task"
                className="wrap-anywhere font-semibold underline-offset-2 hover:underline"
              >
                {name}
              </NavLink>
              {description !== null && firstSentence(description) !== name && (
                <span className="wrap-anywhere text-secondary">{description}</span>
              )}
            </li>
          ))}
        </ul>
      )}
      <TeachButtons coworkerId={coworkerId} agent={agent} />
    </div>
  );
}
