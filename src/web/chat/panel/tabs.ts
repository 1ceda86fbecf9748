// The tabs of a chat's side panel: which there are, in which order, and which of their views stay alive.

import { MAX_LIVE_VIEWS } from "@mivo/shared/runtime/views";
import type { PanelTab, PanelTabState, TabPlace } from "../views/panel/context";

export type { PanelTab, PanelTabState, TabPlace };

const TASKS_TAB = "tasks";
export const DETAILS_TAB = "details";

export const FIXED_TABS = {
  tasks: { id: TASKS_TAB, kind: "tasks", title: null },
  details: { id: DETAILS_TAB, kind: "details", title: null },
} as const satisfies Record<string, PanelTab>;

export const INITIAL_PANEL_TABS: PanelTabState = { tabs: [FIXED_TABS.tasks], selected: TASKS_TAB, live: [] };

export function selectPanelTab(state: PanelTabState, id: string): PanelTabState {
  const tab = state.tabs.find((other) => other.id === id);
  if (!tab || state.selected === id) return state;
  if (tab.kind !== "view") return { ...state, selected: id };
  const live = [id, ...state.live.filter((other) => other !== id)].slice(0, MAX_LIVE_VIEWS);
  return { ...state, selected: id, live };
}

/** Selects the tab, which joins the others at the end if it is new. */
export function openPanelTab(state: PanelTabState, tab: PanelTab): PanelTabState {
  const isOpen = state.tabs.some(({ id }) => id === tab.id);
  const tabs = isOpen ? state.tabs : [...state.tabs, tab];
  return selectPanelTab({ ...state, tabs, selected: null }, tab.id);
}

export function movePanelTab(
  state: PanelTabState,
  id: string,
  targetId: string,
  place: TabPlace,
): PanelTabState {
  const tab = state.tabs.find((other) => other.id === id);
  const others = state.tabs.filter((other) => other.id !== id);
  const target = others.findIndex((other) => other.id === targetId);
  if (!tab || target === -1) return state;
  return { ...state, tabs: others.toSpliced(place === "before" ? target : target + 1, 0, tab) };
}

/** The selection goes on to the tab that takes the closed one's place, or to the last. */
export function closePanelTab(state: PanelTabState, id: string): PanelTabState {
  const position = state.tabs.findIndex((tab) => tab.id === id);
  if (position === -1) return state;
  const tabs = state.tabs.toSpliced(position, 1);
  const rest = { ...state, tabs, live: state.live.filter((other) => other !== id) };
  if (state.selected !== id) return rest;
  const next = tabs[position] ?? tabs.at(-1);
  return next ? selectPanelTab({ ...rest, selected: null }, next.id) : { ...rest, selected: null };
}
