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

interface PanelPlace extends Pick<ChatPanel, "hasDetails"> {
  /** Whose tabs these are. */
  readonly scope: string;
  /** null while nothing is known of the chat. */
  readonly coworkerId: string | null;
  readonly projectId: string | null;
  readonly children: ReactNode;
}

/** Gives a chat's screen its side panel. What is around the panel is not drawn again when that changes. */
export function PanelProvider({ scope, children, ...place }: PanelPlace) {
  return (
    <ViewsPanelProvider scope={scope}>
      <OpenPanel {...place}>{children}</OpenPanel>
    </ViewsPanelProvider>
  );
}

function OpenPanel({ coworkerId, projectId, hasDetails, children }: Omit<PanelPlace, "scope">) {
  const { items: tasks, loading } = useCoworkerTasks(coworkerId);
  const agent = useStoreSelector(
    coworkersStore,
    useCallback((rows) => rows.find(({ id }) => id === coworkerId)?.value.name ?? "", [coworkerId]),
  );
  const tasksKey = loading ? null : tasks.map(({ id }) => id).join("\n");
  const side = useTasksSidePanel(`${coworkerId}:${projectId}`, tasksKey);
  const open = coworkerId === null ? null : { ...side, coworkerId, agent, tasks, hasDetails };
  return <ChatPanelContext value={open}>{children}</ChatPanelContext>;
}

const chatPlace = (chat: Chat) => ({
  coworkerId: chat.coworker_id,
  projectId: chat.project_id,
  hasDetails: !isTrainingChat(chat),
});
const UNKNOWN_PLACE = { coworkerId: null, projectId: null, hasDetails: false };

interface ChatPanelProviderProps {
  readonly chatId: string;
  readonly children: ReactNode;
}

export function ChatPanelProvider({ chatId, children }: ChatPanelProviderProps) {
  const place = useChatValue(chatId, chatPlace) ?? UNKNOWN_PLACE;
  return (
    <PanelProvider scope={chatId} {...place}>
      {children}
    </PanelProvider>
  );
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
