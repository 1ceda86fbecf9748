/*
 * Checks the pure functions behind the panel's tabs: opening, selecting, moving and closing, and
 * the two that place a drop and fade the strip. Most cases start from one shared state, which is
 * never changed in place, since each function returns its result.
 */
import { expect, it } from "vitest";
import { tabDropPlacement, tabStripFade } from "./tab-strip";
import {
  closePanelTab,
  FIXED_TABS,
  INITIAL_PANEL_TABS,
  movePanelTab,
  openPanelTab,
  type PanelTab,
  selectPanelTab,
} from "./tabs";

const view = (id: string): PanelTab => ({ id, kind: "view", title: `View ${id}` });
/**
 * Each opening also selects, so this ends as "tasks a b c" with c selected and b selected before
 * it.
 */
const withViews = ["a", "b", "c"].reduce((state, id) => openPanelTab(state, view(id)), INITIAL_PANEL_TABS);
const ids = ({ tabs }: typeof withViews) => tabs.map(({ id }) => id).join(" ");

it("keeps the two views alive that were selected last", () => {
  expect(withViews.live).toEqual(["c", "b"]);
  // The tasks tab is no view, so selecting it leaves the live list alone; selecting a puts it in
  // front and pushes b out.
  expect(selectPanelTab(withViews, "tasks").live).toEqual(["c", "b"]);
  expect(selectPanelTab(withViews, "a").live).toEqual(["a", "c"]);
});

it("opens each tab once", () => {
  // The tab that is already open stays as it was, so the other title is not taken over.
  const again = openPanelTab(withViews, { ...view("b"), title: "Another title" });
  expect(again).toEqual({ ...withViews, selected: "b", live: ["b", "c"] });
});

it.each([
  ["before an earlier tab", "c", "a", "before", "tasks c a b"],
  ["behind a later tab", "tasks", "b", "after", "a b tasks c"],
  ["to its own place", "a", "a", "before", "tasks a b c"],
  ["beside a tab that is gone", "a", "d", "after", "tasks a b c"],
] as const)("moves a tab %s", (_, id, target, place, expected) =>
  expect(ids(movePanelTab(withViews, id, target, place))).toBe(expected),
);

it("goes on to the neighbour of a tab that closes", () => {
  // Here a is not selected, so c stays selected. Closing c, the last tab, falls back to b, and a
  // selected a gives way to b, which moves into its place.
  expect(closePanelTab(withViews, "a")).toMatchObject({ selected: "c", live: ["c", "b"] });
  expect(closePanelTab(withViews, "c")).toMatchObject({ selected: "b", live: ["b"] });
  expect(closePanelTab(selectPanelTab(withViews, "a"), "a")).toMatchObject({ selected: "b" });
  const only = openPanelTab({ tabs: [], selected: null, live: [] }, FIXED_TABS.details);
  expect(closePanelTab(only, "details")).toEqual({ tabs: [], selected: null, live: [] });
});

it("shows where a dragged tab lands, and where the strip goes on", () => {
  const target = { left: 100, width: 80 };
  // The middle is 100 + 80 / 2 = 140, and the middle itself counts as after.
  expect([139, 140].map((x) => tabDropPlacement(x, target))).toEqual(["before", "after"]);
  expect(tabStripFade(false, false)).toBeUndefined();
  expect(tabStripFade(true, false)).toBe("linear-gradient(to right, transparent, black 24px, black)");
});
