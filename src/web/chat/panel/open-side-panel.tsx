import { useI18n } from "../../i18n/use-i18n";
import { useReconcileTasks } from "../../tasks/reconcile";
import type { ChatPanel } from "./chat-panel";
import { OpenChatDetails } from "./details";
import { ChatSidePanel } from "./side-panel";
import { TasksPanel } from "./tasks";

const DETAILS = <OpenChatDetails />;

export function OpenSidePanel({ open }: { readonly open: ChatPanel }) {
  const { text } = useI18n();
  const { coworkerId, agent } = open;
  useReconcileTasks(coworkerId, true);
  const label = text("chat.tasksPanel.title", { agent });
  return (
    <ChatSidePanel
      panel={open.panel}
      views={open.views}
      details={{ title: text("chat.details.title"), content: DETAILS }}
      tasks={{
        ...{ label, title: text("chat.tasksPanel.tab", { agent }) },
        content: <TasksPanel open={open} />,
      }}
    />
  );
}
