import { type Chat, isTrainingChat } from "@mivo/shared/records/chat";
import { createContext, type ReactNode, Suspense, useCallback, useContext, useEffect, useRef } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import { useStoreSelector } from "../../hooks/use-store";
import { coworkersStore, useChatValue } from "../../stores/records";
import { type TaskItem, useCoworkerTasks } from "../../tasks/coworker-tasks";
import { useKeptFocus } from "../../ui/kept-focus";
import { lazyComponent } from "../../ui/lazy-component";
import type { PanelFocus } from "./side-panel";
import { type TasksSidePanel, useTasksSidePanel } from "./state";
import { FIXED_TABS } from "./tabs";
import { DetailsToggle, SidePanelToggle } from "./toggles";
import { openDetailsTab, ViewsPanelProvider } from "./views-panel";

/** The side panel of the open chat. */
export interface ChatPanel extends TasksSidePanel {
  readonly coworkerId: string;
  /** The coworker's name. */
  readonly agent: string;
  /** The coworker has been removed. */
  readonly isGone: boolean;
  readonly tasks: readonly TaskItem[];
  readonly projectId: string | null;
  readonly hasDetails: boolean;
  /** Missing where tasks run in the open chat. */
  readonly runner?: TaskRunner | undefined;
}

/** Runs the tasks that the panel lists; it must stay the same object. */
export interface TaskRunner {
  readonly run: (item: TaskItem) => void;
  readonly disabled: boolean;
}

const ChatTasksContext = createContext<readonly TaskItem[]>([]);

/** What the chat's coworker has learned to do. */
export const useChatTasks = (): readonly TaskItem[] => useContext(ChatTasksContext);

/** null while nothing is known of the chat. */
const ChatPanelContext = createContext<ChatPanel | null>(null);

interface PanelPlace extends Pick<ChatPanel, "projectId" | "hasDetails" | "runner"> {
  /** Whose tabs these are. */
  readonly scope: string;
  /** null while nothing is known of the chat. */
  readonly coworkerId: string | null;
  /** What the coworker was called, once they have been removed. */
  readonly formerName?: string | undefined;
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

function OpenPanel({ coworkerId, formerName, children, ...place }: Omit<PanelPlace, "scope">) {
  const { items: tasks, loading } = useCoworkerTasks(coworkerId);
  const name = useStoreSelector(
    coworkersStore,
    useCallback((rows) => rows.find(({ id }) => id === coworkerId)?.value.name, [coworkerId]),
  );
  const agent = name ?? formerName ?? "";
  const isGone = name === undefined && formerName !== undefined;
  const tasksKey = loading ? null : tasks.map(({ id }) => id).join("\n");
  const side = useTasksSidePanel(`${coworkerId}:${place.projectId}`, tasksKey);
  const open = coworkerId === null ? null : { ...side, ...place, coworkerId, agent, isGone, tasks };
  return (
    <ChatPanelContext value={open}>
      <ChatTasksContext value={tasks}>{children}</ChatTasksContext>
    </ChatPanelContext>
  );
}

const chatPlace = (chat: Chat) => ({
  coworkerId: chat.coworker_id,
  formerName: chat.coworker_name,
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

/** Whether the panel takes room beside the chat. */
export function useIsPanelBeside(): boolean {
  const panel = useContext(ChatPanelContext)?.panel;
  return panel?.visible === true && !panel.overlay;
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
        // On a window as narrow as a phone the title needs its room; the chat's menu, where there is one, has it too.
        <span data-header-item="details" className="flex phone:[&:has(+*>*)]:hidden">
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
  const focus = useRef<PanelFocus>({ requests: 0, wasHidden: false });
  const isShown = open !== null && (open.panel.visible || open.views.full !== null);
  useEffect(() => {
    if (!isShown) focus.current.wasHidden = true;
  }, [isShown]);
  if (!isShown) return null;
  const { overlay, width } = open.panel;
  return (
    // The chat keeps its place while the panel's code is on its way.
    <Suspense fallback={overlay ? null : <div style={{ width }} className="shrink-0 bg-sidebar" />}>
      <OpenSidePanel open={open} focus={focus} />
    </Suspense>
  );
}
