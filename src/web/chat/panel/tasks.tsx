/*
 * Lists the tasks of a chat's coworker and starts the one that is picked. The list itself does not
 * know how a task is run: it gets a callback and a disabled flag, either from the runner the panel
 * was given or from a wrapper that gets them from a hook. In both cases the panel is dismissed
 * before the task runs.
 */
import { memo } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import { useI18n } from "../../i18n/use-i18n";
import type { TaskItem } from "../../tasks/coworker-tasks";
import { DuplicateTaskDialog } from "../../tasks/views/duplicate-tasks";
import { TaskScheduleRow } from "../../tasks/views/schedule-row";
import { TrainedTaskRow } from "../../tasks/views/task-rows";
import { TeachButtons } from "../../tasks/views/teach-buttons";
import { useListFocus } from "../../ui/list-focus";
import type { ChatPanel } from "./chat-panel";
import { useRunTaskHere } from "./run-task-here";

/** What the chat's coworker has learned to do, and can do right here. */
export function TasksPanel({ open }: { readonly open: ChatPanel }) {
  const { text } = useI18n();
  const { runner, panel, coworkerId, agent, projectId, tasks } = open;
  // The runner is optional here because the callback is made on each render, though it is handed
  // on only when there is a runner.
  const runFromPanel = useStableCallback((item: TaskItem) => {
    panel.dismiss();
    runner?.run(item);
  });
  if (open.isGone)
    return <p className="p-space-16 text-secondary text-small">{text("chat.agentGone", { agent })}</p>;
  const tiles = { coworkerId, agent, projectId, items: tasks };
  // The hook for running a task here must not be called conditionally, so it sits in a component
  // of its own that is rendered only without a runner.
  return runner ? (
    <TaskTiles {...tiles} disabled={runner.disabled} onRun={runFromPanel} />
  ) : (
    <ChatTaskTiles {...tiles} onRun={panel.dismiss} />
  );
}

interface TaskTilesProps extends Pick<ChatPanel, "coworkerId" | "agent" | "projectId"> {
  readonly items: readonly TaskItem[];
  readonly disabled: boolean;
  readonly onRun: (item: TaskItem) => void;
}

/**
 * The onRun it takes is what happens before the run, not the run itself; the list below gets the
 * two joined.
 */
function ChatTaskTiles({ onRun, ...tiles }: Omit<TaskTilesProps, "disabled">) {
  const { run, disabled } = useRunTaskHere();
  const runFromPanel = useStableCallback((item: TaskItem) => {
    onRun(item);
    run(item);
  });
  return <TaskTiles {...tiles} disabled={disabled} onRun={runFromPanel} />;
}

/**
 * The memo compares props one by one, so it helps only while onRun keeps its identity, hence the
 * stable callbacks above. The fields are passed singly because a new panel object may still hold
 * the same tasks.
 */
const TaskTiles = memo(function TaskTiles(props: TaskTilesProps) {
  const { coworkerId, agent, items, projectId, disabled, onRun } = props;
  const { text } = useI18n();
  return (
    <div
      ref={useListFocus()}
      className="mx-auto flex max-w-measure flex-col gap-space-16 p-space-16 text-small"
    >
      <h2 className="font-semibold text-secondary">{text("chat.tasksPanel.title", { agent })}</h2>
      <DuplicateTaskDialog items={items} />
      {items.length === 0 ? (
        <p className="text-pretty">{text("skills.empty.body", { agent })}</p>
      ) : (
        <ul className="flex flex-col gap-space-12">
          {items.map((item) => (
            <TrainedTaskRow key={item.id} item={item} disabled={disabled} onRun={onRun}>
              <TaskScheduleRow item={item} place={projectId} disabled={disabled} onRun={onRun} />
            </TrainedTaskRow>
          ))}
        </ul>
      )}
      <TeachButtons coworkerId={coworkerId} agent={agent} />
    </div>
  );
});
