/*
 * Starts a task by hand in a new chat, in a project that is not archived. The button takes its
 * form from the number of such projects, and both the menu and the plain buttons end in runTaskIn.
 * RunNowButton is the bare icon, which leaves the running to its onClick.
 */
import { type I18n, useI18n } from "../../i18n/use-i18n";
import { openNewChatWithTaskRun } from "../../router/router";
import { type RecordRow, useProjects } from "../../stores/records";
import { Button, IconButton } from "../../ui/button";
import { Icon } from "../../ui/icon";
import { DropdownMenu } from "../../ui/menu";
import type { TaskItem } from "../coworker-tasks";
import { runNowPrompt } from "../run-prompt";

/** The projects that a coworker's tasks can run in. */
export const useOpenProjects = (): readonly RecordRow<"projects">[] =>
  useProjects().filter(({ value }) => !value.archived);

/**
 * Opens the chat with the task's own coworker and passes both the task's id and a prompt made from
 * its name.
 */
export function runTaskIn(text: I18n["text"], { id, name, task }: TaskItem, projectId: string): void {
  openNewChatWithTaskRun(projectId, task.coworker_id, { taskId: id, prompt: runNowPrompt(text, name) });
}

interface RunNowButtonProps {
  /** The task's name. */
  readonly task: string;
  /** Says why it cannot run, in place of what the button does. */
  readonly reason?: string | undefined;
  readonly disabled?: boolean | undefined;
  readonly onClick?: () => void;
}

/**
 * Giving a reason is enough to disable the button, since the default of `disabled` depends on it.
 * An explicit value wins, so `disabled={false}` with a reason stays clickable and still shows the
 * reason as its label.
 */
export function RunNowButton({ task, reason, disabled = reason !== undefined, onClick }: RunNowButtonProps) {
  const { text } = useI18n();
  return (
    <IconButton
      icon="play"
      label={reason ?? text("skills.run.now", { task })}
      track="skills.run.now"
      disabled={disabled}
      onClick={onClick}
    />
  );
}

interface RunTaskButtonProps {
  readonly item: TaskItem;
  /** Only an icon, for lists. */
  readonly compact?: boolean;
}

/** Runs the task in a new chat. The person says in which project, where there are several. */
export function RunTaskButton({ item, compact = false }: RunTaskButtonProps) {
  const { text } = useI18n();
  const projects = useOpenProjects();
  // With no project, first is undefined and the button is disabled. With one, the task runs there
  // without a question. With two, others holds one entry and a menu appears, which lists projects
  // and not others, so that the first can be chosen too.
  const [first, ...others] = projects;
  if (others.length > 0)
    return (
      <DropdownMenu
        {...(compact ? { variant: "ghost", icon: "play", iconOnly: true } : { variant: "primary" })}
        track="skills.runNow"
        label={compact ? text("skills.run.now", { task: item.name }) : text("skills.runNow")}
        caption={text("skills.run.chooseProject")}
        items={projects.map(({ id, value }) => ({
          id,
          label: value.name,
          icon: "folder",
          track: "skills.runNow",
          // Uses the id of the menu entry, so the choice holds for this run only and is not stored
          // here.
          onSelect: () => runTaskIn(text, item, id),
        }))}
      />
    );
  // first can be undefined, so the call is guarded even though both buttons are disabled then.
  const run = () => first && runTaskIn(text, item, first.id);
  // Becomes the icon's label or the button's tooltip, and thereby tells why it is disabled.
  const reason = first ? undefined : text("skills.run.noProject");
  if (compact) return <RunNowButton task={item.name} reason={reason} onClick={run} />;
  return (
    <Button variant="primary" track="skills.runNow" disabled={!first} title={reason} onClick={run}>
      <Icon name="play" size={14} />
      {text("skills.runNow")}
    </Button>
  );
}
