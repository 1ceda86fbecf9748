import { useEffect, useState } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import { PANEL_MIN_WIDTH } from "../../ui/pane-widths";
import { setDockedPanelWidth, useWindowWidth } from "../../ui/window-size";
import {
  effectivePanelWidth,
  hasCoarsePointer,
  isPanelOverlayWidth,
  isPanelShortcut,
  markPanelSeen,
  type PanelKind,
  panelMaxWidth,
  savePanelState,
  usePanelSeen,
  usePanelState,
} from "./panel-state";
import { FIXED_TABS } from "./tabs";
import { usePanelEscape, useViewsPanel, type ViewsPanel } from "./views-panel";

export interface SidePanelState {
  readonly visible: boolean;
  /** The window has no room for the panel beside the page: it lies over it. */
  readonly overlay: boolean;
  /** Such a window under a finger. */
  readonly tablet: boolean;
  readonly width: number;
  readonly minWidth: number;
  readonly maxWidth: number;
  /** The content is another one than the person saw last. */
  readonly changed: boolean;
  readonly windowWidth: number;
  readonly toggle: () => void;
  readonly show: () => void;
  readonly hide: () => void;
  /** Hides a panel that lies over the page. */
  readonly dismiss: () => void;
  readonly resize: (width: number) => void;
  /** Makes the panel as wide as it opens. */
  readonly reset: () => void;
}

interface SidePanelOptions {
  readonly name: string;
  /** Tells apart the places that have a panel of this name. */
  readonly scope: string;
  /** Another text when the content is another one; null while it is not known yet. */
  readonly contentKey: string | null;
  /** What is shown, which keeps a width of its own. */
  readonly kind: PanelKind;
}

function useSidePanelState({ name, scope, contentKey, kind }: SidePanelOptions): SidePanelState {
  const { shown } = usePanelState(name);
  const { width } = usePanelState(kind);
  const windowWidth = useWindowWidth();
  const overlay = isPanelOverlayWidth(windowWidth);

  // Over the page the panel is open only for this time and place.
  const place = `${overlay} ${scope}`;
  const [openIn, setOpenIn] = useState<string | null>(null);
  if (openIn !== null && openIn !== place) setOpenIn(null);
  const visible = overlay ? openIn === place : shown;
  const setVisible = (next: boolean) => {
    if (overlay) setOpenIn(next ? place : null);
    else savePanelState(name, { shown: next });
  };

  const seen = usePanelSeen(name, scope);
  const isSeenNow = visible || seen === null;
  useEffect(() => {
    if (contentKey !== null && isSeenNow) markPanelSeen(name, scope, contentKey);
  }, [name, scope, contentKey, isSeenNow]);

  return {
    visible,
    overlay,
    windowWidth,
    tablet: overlay && hasCoarsePointer(),
    width: effectivePanelWidth(width, windowWidth, kind),
    minWidth: PANEL_MIN_WIDTH,
    maxWidth: panelMaxWidth(windowWidth),
    changed: !visible && contentKey !== null && seen !== null && seen !== contentKey,
    toggle: () => setVisible(!visible),
    show: () => setVisible(true),
    hide: () => setVisible(false),
    dismiss: () => {
      if (overlay) setVisible(false);
    },
    resize: (next) => savePanelState(kind, { width: next }),
    reset: () => savePanelState(kind, { width: null }),
  };
}

export interface TasksSidePanel {
  readonly views: ViewsPanel;
  readonly panel: SidePanelState;
}

/** The side panel of a chat. `taskKey` is another text when the coworker's tasks are others. */
export function useTasksSidePanel(scope: string, taskKey: string | null): TasksSidePanel {
  const views = useViewsPanel();
  if (!views) throw new Error("A chat's tasks need its side panel");
  const { state, requests, widened, revision } = views;
  const kind = state.tabs.find(({ id }) => id === state.selected)?.kind ?? "tasks";
  const own = useSidePanelState({ name: "tasks", scope, contentKey: taskKey, kind });
  const visible = own.visible && state.tabs.length > 0;
  const { overlay, width } = own;
  // The tasks are those of all chats with the coworker; that a view's file has changed is news in this chat alone.
  const [seenRevision, setSeenRevision] = useState(revision);
  if (visible && seenRevision !== revision) setSeenRevision(revision);
  const changed = own.changed || (!visible && revision > seenRevision);

  const docked = visible && !overlay && !widened ? width : 0;
  useEffect(() => setDockedPanelWidth(docked), [docked]);
  useEffect(() => () => setDockedPanelWidth(0), []);

  const show = useStableCallback(() => {
    if (state.tabs.length === 0) views.openKind(FIXED_TABS.tasks);
    own.show();
  });
  const toggle = useStableCallback(() => (visible ? own.hide() : show()));
  useEffect(() => {
    if (requests > 0) show();
  }, [requests, show]);
  usePanelEscape(visible || views.full ? views : null, overlay ? own.dismiss : null);
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (!isPanelShortcut(event)) return;
      event.preventDefault();
      toggle();
    };
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, [toggle]);
  return { views, panel: { ...own, visible, changed, show, toggle } };
}
