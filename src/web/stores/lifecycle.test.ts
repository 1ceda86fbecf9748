import { installHandledReporter } from "@mivo/shared/report/handled";
import { afterEach, expect, it, vi } from "vitest";
import { installDiagnosticText, setInstallDiagnostic } from "../engines/install-diagnostic";
import { notifyRecordGone, onAppDataReset, onRecordGone, resetAppData } from "./lifecycle";
import { markTableLoaded, subscribeLoadedTables, tablesLoaded } from "./loaded";

afterEach(() => installHandledReporter(() => {}));

/** Every cache of a person's data: how something gets into it, and what it then holds. */
it.each<[cache: string, fill: () => void, read: () => unknown]>([
  ["the loaded collections", () => markTableLoaded("chats"), () => tablesLoaded(["chats"])],
  [
    "the install diagnostics",
    () => setInstallDiagnostic("codex", "npm failed"),
    () => installDiagnosticText(),
  ],
])("empties %s with the rest of the app's data", (_cache, fill, read) => {
  const empty = read();
  fill();
  expect(read()).not.toEqual(empty);
  resetAppData();
  expect(read()).toEqual(empty);
});

it("goes on after a cache that fails, and reports it", () => {
  const fault = new Error("broken cache");
  const report = vi.fn();
  installHandledReporter(report);
  const after = vi.fn();
  const removeBroken = onAppDataReset(() => {
    throw fault;
  });
  const removeAfter = onAppDataReset(after);

  resetAppData();
  expect(after).toHaveBeenCalledOnce();
  expect(report).toHaveBeenCalledWith(fault, { site: "stores.reset" });
  removeBroken();
  removeAfter();
  resetAppData();
  expect(after).toHaveBeenCalledOnce();

  onRecordGone(() => {
    throw fault;
  });
  const gone = vi.fn();
  onRecordGone(gone);
  notifyRecordGone("drafts", "d1");
  expect(gone).toHaveBeenCalledWith("drafts", "d1");
});

it("tells once that a collection was loaded", () => {
  const listener = vi.fn();
  const unsubscribe = subscribeLoadedTables(listener);
  expect(tablesLoaded([])).toBe(true);
  expect(tablesLoaded(["chats", "drafts"])).toBe(false);
  for (const table of ["chats", "drafts", "chats"] as const) markTableLoaded(table);
  expect(tablesLoaded(["chats", "drafts"])).toBe(true);
  expect(listener).toHaveBeenCalledTimes(2);
  unsubscribe();
  resetAppData();
});
