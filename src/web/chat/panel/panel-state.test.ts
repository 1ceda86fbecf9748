import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { resetAppData } from "../../stores/lifecycle";
import {
  dragPanelWidth,
  effectivePanelWidth,
  isPanelShortcut,
  keyboardPanelWidth,
  readPanelState,
  savePanelState,
  scopeMemory,
} from "./panel-state";

const stored = new Map<string, string>();
beforeEach(() => {
  stored.clear();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => void stored.set(key, text),
  });
});
afterEach(() => vi.unstubAllGlobals());

it.each([
  ["a chosen width", effectivePanelWidth(412.4, 1400, "tasks"), 412],
  ["one too wide for the window", effectivePanelWidth(900, 1000, "details"), 700],
  [
    "a window in which the narrowest panel takes more than its share",
    effectivePanelWidth(300, 350, "tasks"),
    280,
  ],
  ["a view that nobody has sized", effectivePanelWidth(null, 1001, "view"), 500],
  ["details that nobody has sized", effectivePanelWidth(null, 1400, "details"), 280],
  ["the key toward the page", keyboardPanelWidth(300, "ArrowLeft", true, 1000), 364],
  ["the key away from it, at the end of the way", keyboardPanelWidth(290, "ArrowRight", false, 1000), 280],
  ["another key", keyboardPanelWidth(300, "ArrowUp", false, 1000), null],
  ["the pointer", dragPanelWidth(600, 1000), 400],
])("finds the width for %s", (_, width, expected) => expect(width).toBe(expected));

it("keeps what was saved, and starts anew from what it cannot read", () => {
  savePanelState("details", { width: 412 });
  savePanelState("details", { shown: false });
  expect(readPanelState("details")).toEqual({ width: 412, shown: false });
  expect(readPanelState("details")).toBe(readPanelState("details"));
  for (const text of ["{}", '{"width":"wide","shown":false}', "{"]) {
    stored.set("mivo.panel.details", text);
    expect(readPanelState("details")).toEqual({ width: null, shown: true });
  }
});

it("forgets what was in the panels with the account, but not how wide they are", () => {
  savePanelState("tasks", { width: 300 });
  scopeMemory("chat").remember("tabs");
  expect(scopeMemory("chat").state).toBe("tabs");
  resetAppData();
  expect(scopeMemory("chat").state).toBeUndefined();
  expect(readPanelState("tasks").width).toBe(300);
});

it("knows its shortcut on every keyboard", () => {
  const keys = { code: "Period", shiftKey: true, ctrlKey: false, metaKey: false };
  expect(isPanelShortcut({ ...keys, ctrlKey: true })).toBe(true);
  expect(isPanelShortcut({ ...keys, metaKey: true })).toBe(true);
  expect(isPanelShortcut(keys)).toBe(false);
});
