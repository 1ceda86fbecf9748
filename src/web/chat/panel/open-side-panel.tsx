import { useI18n } from "../../i18n/use-i18n";
import { useReconcileTasks } from "../../tasks/reconcile";
import type { ChatPanel } from "./chat-panel";
import { OpenChatDetails } from "./details";
import { ChatSidePanel, type ChatSidePanelProps } from "./side-panel";
import { TasksPanel } from "./tasks";

const DETAILS = <OpenChatDetails />;

interface OpenSidePanelProps extends Pick<ChatSidePanelProps, "focus"> {
  readonly open: ChatPanel;
}

export function OpenSidePanel({ open, focus }: OpenSidePanelProps) {
  const { text } = useI18n();
  const { coworkerId, agent } = open;
  useReconcileTasks(coworkerId, true);
  const label = text("chat.tasksPanel.title", { agent });
  return (
    <ChatSidePanel
      focus={focus}
      panel={open.panel}
      views={open.views}
      details={{ title: text("chat.details.title"), content: DETAILS }}
      tasks={{
        label,
        title: text("chat.tasksPanel.tab", { agent }),
        content: <TasksPanel open={open} />,
      }}
    />
  );
}
