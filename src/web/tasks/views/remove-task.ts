/*
 * Removes a task, either directly through removeTask or after a question to the person through
 * useTaskRemoval.
 */
import type { ReactNode } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { confirmLifecycle } from "../../runtime/lifecycle";
import { useManageFailedDialog } from "../../ui/manage-failed";
import type { TaskItem } from "../coworker-tasks";

/**
 * Callers read true as the task being gone.
 */
export const removeTask = (id: string): Promise<boolean> => confirmLifecycle("task", "remove", id);

interface TaskRemoval {
  /** Asks the person; `done` runs once the task is gone. */
  readonly ask: (task: Pick<TaskItem, "id" | "name">, done?: () => void) => void;
  /**
   * Must be rendered by the caller, or the question from `ask` has nowhere to appear.
   */
  readonly dialog: ReactNode;
}

/** Has a coworker forget a task. `agent` is its name. */
export function useTaskRemoval(agent: string): TaskRemoval {
  const { text } = useI18n();
  const { ask, dialog } = useManageFailedDialog();
  return {
    // Without `done` the property is left out, not passed as undefined.
    ask: ({ id, name }, done) =>
      ask({
        title: text("skills.remove.title", { task: name }),
        body: text("skills.remove.body", { agent }),
        confirm: text("skills.remove.confirm"),
        confirmTrack: "skills.remove.confirm",
        danger: true,
        // Runs only as the dialog's action, not when `ask` is called.
        run: () => removeTask(id),
        ...(done && { done }),
      }),
    dialog,
  };
}
