/*
 * Draws the head of a task's page: its name and description, a button to ask the coworker for
 * changes, a run button and a menu to publish or remove the task. Publishing and removal come from
 * hooks that supply both the way in, through the menu, and a dialog, which has to be rendered here
 * for it to show.
 */
import { AskToChangeButton } from "../../coworkers/ask-to-change";
import { useI18n } from "../../i18n/use-i18n";
import { usePublishMenuItem } from "../../marketplace/publish";
import { coworkerRoute } from "../../router/hashes";
import { navigate } from "../../router/router";
import { DropdownMenu } from "../../ui/menu";
import { PageHeader } from "../../ui/page-chrome";
import type { TaskItem } from "../coworker-tasks";
import { useTaskRemoval } from "./remove-task";
import { RunTaskButton, useOpenProjects } from "./run-task";

interface TaskDetailHeaderProps {
  readonly item: TaskItem;
  /** The coworker's name. */
  readonly agent: string;
}

/** Names a task on its page, with what can be done with it. */
export function TaskDetailHeader({ item, agent }: TaskDetailHeaderProps) {
  const { text } = useI18n();
  const { name, description, task } = item;
  const publish = usePublishMenuItem({ kind: "skill", id: item.id });
  const removal = useTaskRemoval(agent);
  // With no open project the line under the title says so, in place of the usual one.
  const cannotRun = useOpenProjects().length === 0;
  return (
    <>
      <PageHeader
        title={name}
        description={description}
        meta={text(cannotRun ? "skills.run.noProject" : "skills.detail.metaEverywhere")}
        actions={<AskToChangeButton coworkerId={task.coworker_id} context={{ task: name }} />}
        more={
          <>
            <RunTaskButton item={item} />
            <DropdownMenu
              track="profile.header.moreActions"
              label={text("profile.header.moreActions")}
              menuLabel={name}
              items={[
                ...publish.items,
                {
                  label: text("skills.detail.remove"),
                  track: "skills.detail.remove",
                  icon: "trash",
                  tone: "danger",
                  // Leaving the page is handed to `ask` as a callback, so the removal hook decides
                  // when it happens. The target is the coworker's `tasks` view, because this page
                  // belongs to the removed task.
                  onSelect: () => removal.ask(item, () => navigate(coworkerRoute(task.coworker_id, "tasks"))),
                },
              ]}
            />
          </>
        }
      />
      {publish.dialog}
      {removal.dialog}
    </>
  );
}
