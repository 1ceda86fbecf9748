/*
 * Holds the tabs of a chat's side panel and gives them to the components below through a context.
 * Selecting, opening and closing first pass a guard, which decides when the change goes ahead; the
 * pure tab functions then compute the next state, and an effect remembers it for the scope.
 * Selecting and opening also raise a request count, by which the panel's owner learns that it has
 * to show the panel. The provider renders the open views itself, next to its children, and a hook
 * at the end handles Escape.
 */
import { type ReactNode, Suspense, useEffect, useMemo, useState } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import { pressedKey } from "../../ui/keys";
import { lazyComponent } from "../../ui/lazy-component";
import { useViewsPanel, type ViewSource, type ViewsPanel, ViewsPanelContext } from "../views/panel/context";
import { useDraftGuards, useOpenViews, useViewSources } from "./open-views";
import { scopeMemory } from "./panel-state";
import {
  closePanelTab,
  DETAILS_TAB,
  FIXED_TABS,
  INITIAL_PANEL_TABS,
  movePanelTab,
  openPanelTab,
  type PanelTabState,
  selectPanelTab,
} from "./tabs";

export { useViewsPanel, type ViewsPanel };

interface ViewsPanelProviderProps {
  /** Whose tabs these are. They are remembered for as long as the page lives. */
  readonly scope: string;
  readonly children: ReactNode;
}

export function ViewsPanelProvider({ scope, children }: ViewsPanelProviderProps) {
  // The memory is read on mount only. For the tabs of another scope the provider has to be mounted
  // anew, for instance with a key.
  const [state, setState] = useState(() => scopeMemory<PanelTabState>(scope).state ?? INITIAL_PANEL_TABS);
  // A count and not a flag, so that asking for the tab that is already selected is still noticed
  // as a new request.
  const [requests, setRequests] = useState(0);
  const [isWidened, setIsWidened] = useState(false);
  // A panel without tabs is not wide, but the wish is kept: the next tab to open finds it widened
  // again.
  const widened = isWidened && state.tabs.length > 0;

  useEffect(() => scopeMemory<PanelTabState>(scope).remember(state), [scope, state]);

  const [fullId, setFullId] = useState<string | null>(null);
  const toggleWidened = useStableCallback(() => setIsWidened(!widened));
  const sources = useViewSources();
  const { views, restoreOpenedView, release } = useOpenViews(state);
  const { leaving, dialog, registerGuard } = useDraftGuards();
  // The newest titles are for display only. The updates below work on the state itself, which
  // keeps the titles the tabs were opened with.
  const named = useMemo(() => withLatestTitles(state, sources.known), [state, sources.known]);
  const panel = useMemo((): ViewsPanel => {
    const { selected } = state;
    // The next state is computed from the one that holds when the change goes ahead, as the guard
    // may let time pass before it.
    const show = (next: (state: PanelTabState) => PanelTabState) => {
      setState(next);
      setRequests((count) => count + 1);
    };
    // Choosing the selected tab again leaves nothing, so null is passed in place of an id.
    const leave = (id: string, next: (state: PanelTabState) => PanelTabState) =>
      leaving(selected === id ? null : selected, () => show(next));
    return {
      scope,
      state: named,
      requests,
      widened,
      toggleWidened,
      full: (fullId !== null && views.get(fullId)) || null,
      fullscreen: setFullId,
      ...sources,
      views,
      restoreOpenedView,
      registerGuard,
      select: (id) => leave(id, (before) => selectPanelTab(before, id)),
      openKind: (tab) => leave(tab.id, (before) => openPanelTab(before, tab)),
      show({ key, title }) {
        leave(key, (before) => openPanelTab(before, { id: key, kind: "view", title }));
        // The same file may be linked more than once; the last link counts.
        const source = sources.known.findLast((other) => other.key === key);
        source?.controller.acknowledge(source.reference);
      },
      // Asks about the closed tab even if another is selected, since its view may hold a draft
      // too. Once agreed, the view, the full window and the tab go together. No request is
      // counted, so closing a tab does not bring up a hidden panel.
      close: (id) =>
        leaving(id, () => {
          release(id);
          setFullId((before) => (before === id ? null : before));
          setState((before) => closePanelTab(before, id));
        }),
      // Only the order changes, so no guard is asked and the panel is not shown.
      move: (id, targetId, place) => setState((before) => movePanelTab(before, id, targetId, place)),
    };
  }, [
    scope,
    state,
    named,
    requests,
    widened,
    toggleWidened,
    fullId,
    sources,
    views,
    restoreOpenedView,
    release,
    leaving,
    registerGuard,
  ]);
  return (
    <ViewsPanelContext value={panel}>
      {children}
      <OpenTabViews panel={panel} />
      {dialog}
    </ViewsPanelContext>
  );
}

/** A later link may call the file by another name. */
function withLatestTitles(state: PanelTabState, known: readonly ViewSource[]): PanelTabState {
  const tabs = state.tabs.map((tab) => {
    // Tabs that no link names, such as the fixed ones, keep their own title.
    const title = known.findLast(({ key }) => key === tab.id)?.title ?? tab.title;
    return title === tab.title ? tab : { ...tab, title };
  });
  return { ...state, tabs };
}

/**
 * The code of the views is loaded only when the first one is rendered; the Suspense around each
 * view covers the wait.
 */
const PanelView = lazyComponent(async () => (await import("../views/panel/view-surface")).PanelView);

/** The views of the open tabs, also while the panel is hidden. */
const OpenTabViews = ({ panel }: { readonly panel: ViewsPanel }) =>
  panel.state.tabs.map(({ id, kind }) => kind === "view" && <OpenTabView key={id} id={id} panel={panel} />);

interface OpenTabViewProps {
  readonly id: string;
  readonly panel: ViewsPanel;
}

/** A view, which may hold an unsaved edit, stays while the chat that links it is read anew. */
function OpenTabView({ id, panel }: OpenTabViewProps) {
  const latest = panel.known.findLast(({ key }) => key === id);
  const [source, setSource] = useState(latest);
  // Setting state while rendering makes React render again at once with the new source. When the
  // link is missing for a while, latest is undefined and the old source stays, so the view is not
  // unmounted.
  if (latest && latest !== source) setSource(latest);
  return (
    source && (
      <Suspense>
        <PanelView reference={source.reference} controller={source.controller} panel={panel} />
      </Suspense>
    )
  );
}

export function openDetailsTab({ state, select, openKind }: ViewsPanel): void {
  // Both ways count as a request, so a hidden panel shows even if the details were already
  // selected in it.
  if (state.tabs.some(({ id }) => id === DETAILS_TAB)) select(DETAILS_TAB);
  else openKind(FIXED_TABS.details);
}

/**
 * Lets Escape close a view that fills the window, narrow a widened panel, or else do what is given. null while nothing
 * of the panel shows.
 */
export function usePanelEscape(panel: ViewsPanel | null, onEscape: (() => void) | null): void {
  const leave = panel && wayOut(panel, onEscape);
  // The effect depends on whether there is a way out, not on which. The stable callback calls the
  // latest one, so the listener need not be replaced on each render.
  const isWanted = leave !== null;
  const act = useStableCallback(() => leave?.());
  useEffect(() => {
    if (!isWanted) return;
    const onKeyDown = (event: KeyboardEvent) => {
      // An Escape that something else has already used, such as an open menu, must not close the
      // panel as well.
      if (event.defaultPrevented || pressedKey(event) !== "Escape") return;
      event.preventDefault();
      act();
    };
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, [isWanted, act]);
}

/**
 * One step for each key press, the outermost first: in a widened panel over the page the first
 * Escape narrows it and the second dismisses it.
 */
function wayOut({ full, close, widened, toggleWidened }: ViewsPanel, onEscape: (() => void) | null) {
  if (full) return () => close(full.id);
  return widened ? toggleWidened : onEscape;
}
