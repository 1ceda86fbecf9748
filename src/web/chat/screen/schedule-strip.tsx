import { Suspense } from "react";
import { chatSchedule } from "../../tasks/schedule-text";
import { lazyComponent } from "../../ui/lazy-component";
import { useListFocus } from "../../ui/list-focus";
import { useOpenChat } from "../open/open-chat";
import { useChatTasks } from "../panel/chat-panel";
import { useRunTaskHere } from "../panel/run-task-here";
import type { ScheduledRun } from "../transcript/turn-body";

const TaskScheduleRow = lazyComponent(
  async () => (await import("../../tasks/views/schedule-row")).TaskScheduleRow,
);

/** The task that the open chat runs, with the schedule that has started it, as long as there is one. */
function useOpenSchedule() {
  const { chat } = useOpenChat();
  const item = useChatTasks().find(({ id }) => id === chat?.trained_task_id);
  return { chat, item, schedule: chat && chatSchedule(chat, item?.task) };
}

/** Tells that the open chat has begun by itself; null for all others. */
export function useScheduledRun(): ScheduledRun | null {
  const { chat, schedule } = useOpenSchedule();
  if (!chat || chat.scheduled_for === null) return null;
  return { schedule: schedule?.label ?? null, late: chat.ran_late };
}

/** Says when the open chat's task runs, for as long as it does. */
export function ChatScheduleStrip() {
  const { chat, item, schedule } = useOpenSchedule();
  const { run, disabled } = useRunTaskHere();
  return (
    <div
      ref={useListFocus()}
      className="shrink-0 border-subtle border-b px-space-32 py-space-6 empty:hidden phone:px-space-16"
    >
      {chat && item && schedule && (
        <Suspense>
          <TaskScheduleRow showNext item={item} place={chat.project_id} disabled={disabled} onRun={run} />
        </Suspense>
      )}
    </div>
  );
}
