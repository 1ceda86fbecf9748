import { Suspense } from "react";
import { chatSchedule } from "../../tasks/schedule-text";
import { lazyComponent } from "../../ui/lazy-component";
import { useOpenChat } from "../open/open-chat";
import { useChatTasks } from "../panel/chat-panel";
import { useRunTaskHere } from "../panel/run-task-here";

const TaskScheduleRow = lazyComponent(
  async () => (await import("../../tasks/views/schedule-row")).TaskScheduleRow,
);

/** The schedule that has started the open chat, for as long as there is one. */
export function ChatScheduleStrip() {
  const { chat } = useOpenChat();
  const tasks = useChatTasks();
  const { run, disabled } = useRunTaskHere();
  const item = chat && tasks.find(({ id }) => id === chat.trained_task_id);
  if (!item || !chatSchedule(chat, item.task)) return null;
  return (
    <div className="shrink-0 border-subtle border-b px-space-32 py-space-6 phone:px-space-16">
      <Suspense>
        <TaskScheduleRow showNext item={item} place={chat.project_id} disabled={disabled} onRun={run} />
      </Suspense>
    </div>
  );
}
