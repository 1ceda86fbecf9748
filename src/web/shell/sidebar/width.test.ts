/*
 * Checks the limits of the sidebar's width, and where keys take an edge that stands at 264 with
 * 390 as its maximum.
 */
import { expect, it } from "vitest";
import { clampSidebarWidth, maxSidebarWidth, widthAfterKey } from "./width";

// The second case leaves 950 - 390 = 560 for the main pane. In the third, 1000 - 400 - 560 = 40,
// so the minimum of 200 wins.
it.each([
  ["all that the person wants", 1200, 0, 1000, 480],
  ["what a smaller window leaves", 950, 0, 1000, 390],
  ["never less than it needs", 1000, 400, 264, 200],
  ["no nonsense from the storage", 1200, 0, -5, 200],
])("gives the sidebar %s", (_, windowWidth, panelWidth, wanted, width) => {
  expect(clampSidebarWidth(wanted, maxSidebarWidth(windowWidth, panelWidth))).toBe(width);
});

it.each([
  ["ArrowRight", false, 280],
  ["ArrowLeft", true, 200],
  ["End", false, 390],
  ["Home", false, 200],
  ["a", false, null],
])("moves the edge by %s, with Shift: %s", (key, shiftKey, width) => {
  expect(widthAfterKey({ key, shiftKey }, 264, 390)).toBe(width);
});
