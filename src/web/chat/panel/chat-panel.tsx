import type { Chat } from "@mivo/shared/records/chat";
import { createContext, type ReactNode, Suspense, useCallback, useContext, useRef } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import { useStoreSelector } from "../../hooks/use-store";
import { coworkersStore, useChatValue } from "../../stores/records";
import { type TaskItem, useCoworkerTasks } from "../../tasks/coworker-tasks";
import { useKeptFocus } from "../../ui/kept-focus";
import { lazyComponent } from "../../ui/lazy-component";
import { isTrainingChat } from "../delivery/titles";
import { type TasksSidePanel, useTasksSidePanel } from "./state";
import { FIXED_TABS } from "./tabs";
import { DetailsToggle, SidePanelToggle } from "./toggles";
import { openDetailsTab, ViewsPanelProvider } from "./views-panel";

/** The side panel of the open chat. */
export interface ChatPanel extends TasksSidePanel {
  readonly coworkerId: string;
  /** The coworker's name. */
  readonly agent: string;
  readonly tasks: readonly TaskItem[];
  readonly hasDetails: boolean;
}

/** null while nothing is known of the chat. */
const ChatPanelContext = createContext<ChatPanel | null>(null);

const chatPlace = (chat: Chat) => ({
  coworkerId: chat.coworker_id,
  projectId: chat.project_id,
  isTraining: isTrainingChat(chat),
});

interface ChatPanelProviderProps {
  readonly chatId: string;
  readonly children: ReactNode;
}

/** Gives a chat's screen its side panel. What is around the panel is not drawn again when that changes. */
export function ChatPanelProvider({ chatId, children }: ChatPanelProviderProps) {
  const place = useChatValue(chatId, chatPlace);
  const coworkerId = place?.coworkerId ?? null;
  const { items, loading } = useCoworkerTasks(coworkerId);
  const agent = useStoreSelector(
    coworkersStore,
    useCallback((rows) => rows.find(({ id }) => id === coworkerId)?.value.name ?? "", [coworkerId]),
  );
  return (
    <ViewsPanelProvider scope={chatId}>
      <OpenPanel
        coworkerId={coworkerId}
        agent={agent}
        tasks={items}
        tasksKey={loading ? null : items.map(({ id }) => id).join("\n")}
        scope={`${coworkerId}:${place?.projectId}`}
        hasDetails={place !== undefined && !place.isTraining}
      >
        {children}
      </OpenPanel>
    </ViewsPanelProvider>
  );
}

interface OpenPanelProps extends Pick<ChatPanel, "agent" | "tasks" | "hasDetails"> {
  readonly coworkerId: string | null;
  readonly tasksKey: string | null;
  readonly scope: string;
  readonly children: ReactNode;
}

function OpenPanel({ coworkerId, tasksKey, scope, children, ...chat }: OpenPanelProps) {
  const side = useTasksSidePanel(scope, tasksKey);
  const open = coworkerId === null ? null : { ...side, ...chat, coworkerId };
  return <ChatPanelContext value={open}>{children}</ChatPanelContext>;
}

/** The buttons that open the panel, as they stand around the chat's menu. */
export function ChatPanelButtons({ children }: { readonly children: ReactNode }) {
  const open = useContext(ChatPanelContext);
  const toggle = useRef<HTMLButtonElement>(null);
  useKeptFocus(open?.panel.visible, () => toggle.current);
  if (!open) return children;
  const { views, panel, hasDetails } = open;
  return (
    <>
      {hasDetails && (
        <span data-header-item="details" className="flex">
          <DetailsToggle views={views} panel={panel} />
        </span>
      )}
      {children}
      {!panel.visible && (
        <span data-header-item="tasks" className="flex">
          <SidePanelToggle panel={panel} ref={toggle} />
        </span>
      )}
    </>
  );
}

interface PanelOpeners {
  readonly openDetails: (() => void) | null;
  readonly openTasks: (() => void) | null;
}

/** What the chat's menu can open in the panel. The same functions for as long as the chat is open. */
export function usePanelOpeners(): PanelOpeners {
  const open = useContext(ChatPanelContext);
  const openDetails = useStableCallback(() => open && openDetailsTab(open.views));
  const openTasks = useStableCallback(() => open?.views.openKind(FIXED_TABS.tasks));
  return {
    openDetails: open?.hasDetails ? openDetails : null,
    openTasks: open && openTasks,
  };
}

const OpenSidePanel = lazyComponent(async () => (await import("./open-side-panel")).OpenSidePanel);

/** The panel itself, beside or over the chat. */
export function ChatPanelPlace() {
  const open = useContext(ChatPanelContext);
  if (!open || !(open.panel.visible || open.views.full)) return null;
  const { overlay, width } = open.panel;
  return (
    // The chat keeps its place while the panel's code is on its way.
    <Suspense fallback={overlay ? null : <div style={{ width }} className="shrink-0 bg-sidebar" />}>
      <OpenSidePanel open={open} />
    </Suspense>
  );
}
