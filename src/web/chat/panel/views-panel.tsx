import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import { scopeMemory } from "./panel-state";
import {
  closePanelTab,
  DETAILS_TAB,
  FIXED_TABS,
  movePanelTab,
  openPanelTab,
  type PanelTab,
  type PanelTabState,
  selectPanelTab,
  type TabPlace,
} from "./tabs";

/** The tabs beside one chat, and what the person can do with them. */
export interface ViewsPanel {
  readonly state: PanelTabState;
  /** Rises each time that the person wants to see a tab. */
  readonly requests: number;
  /** The panel lies over the whole chat. */
  readonly widened: boolean;
  readonly toggleWidened: () => void;
  readonly select: (id: string) => void;
  readonly close: (id: string) => void;
  readonly move: (id: string, targetId: string, place: TabPlace) => void;
  readonly openKind: (tab: PanelTab) => void;
}

const ViewsPanelContext = createContext<ViewsPanel | null>(null);

export const useViewsPanel = (): ViewsPanel | null => useContext(ViewsPanelContext);

interface ViewsPanelProviderProps {
  /** Whose tabs these are. They are remembered for as long as the page lives. */
  readonly scope: string;
  /** What there is until the person opens, closes or selects something. */
  readonly initial: PanelTabState;
  readonly children: ReactNode;
}

export function ViewsPanelProvider({ scope, initial, children }: ViewsPanelProviderProps) {
  const [chosen, setChosen] = useState(() => scopeMemory<PanelTabState>(scope).state ?? null);
  const state = chosen ?? initial;
  const [requests, setRequests] = useState(0);
  const [isWidened, setIsWidened] = useState(false);
  const widened = isWidened && state.tabs.length > 0;

  useEffect(() => {
    if (chosen) scopeMemory<PanelTabState>(scope).remember(chosen);
  }, [scope, chosen]);

  const toggleWidened = useStableCallback(() => setIsWidened(!widened));
  const panel = useMemo((): ViewsPanel => {
    const change = (next: (state: PanelTabState) => PanelTabState) =>
      setChosen((before) => next(before ?? initial));
    const show = (next: (state: PanelTabState) => PanelTabState) => {
      change(next);
      setRequests((count) => count + 1);
    };
    return {
      ...{ state, requests, widened, toggleWidened },
      select: (id) => show((before) => selectPanelTab(before, id)),
      openKind: (tab) => show((before) => openPanelTab(before, tab)),
      close: (id) => change((before) => closePanelTab(before, id)),
      move: (id, targetId, place) => change((before) => movePanelTab(before, id, targetId, place)),
    };
  }, [state, initial, requests, widened, toggleWidened]);
  return <ViewsPanelContext value={panel}>{children}</ViewsPanelContext>;
}

export function openDetailsTab({ state, select, openKind }: ViewsPanel): void {
  if (state.tabs.some(({ id }) => id === DETAILS_TAB)) select(DETAILS_TAB);
  else openKind(FIXED_TABS.details);
}

/** Lets Escape narrow a widened panel, or else do what is given. null while the panel does not show. */
export function usePanelEscape(panel: ViewsPanel | null, onEscape: (() => void) | null): void {
  const leave = panel && (panel.widened ? panel.toggleWidened : onEscape);
  const isWanted = leave !== null;
  const act = useStableCallback(() => leave?.());
  useEffect(() => {
    if (!isWanted) return;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.defaultPrevented || event.isComposing || event.key !== "Escape") return;
      event.preventDefault();
      act();
    };
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, [isWanted, act]);
}
