/*
 * Runs a table of update states through updateControl and compares the action, label, caption and
 * disabled flag it returns. Each state is paired with whether a request is pending, since that
 * changes the wording or the disabled flag but not the action.
 */
import type { UpdateStatus } from "@mivo/shared/bridge/contract";
import { expect, it } from "vitest";
import { updateControl } from "./update-control";

const version = "1.2.3";
/**
 * The literal types must survive here, because UpdateStatus tells its variants apart by the exact
 * state.
 */
const failed = (stage: "check" | "install") => ({ state: "failed", stage, failureId: 1 }) as const;
/**
 * The last three entries are what is expected: action, label key and caption key, with null for no
 * caption.
 */
type Case = [UpdateStatus, "pending" | "idle", action: string, label: string, caption: string | null];

it.each<Case>([
  [{ state: "none" }, "idle", "check", "settings.about.checkUpdates", null],
  [{ state: "none" }, "pending", "check", "settings.about.checkingUpdates", null],
  [{ state: "checking" }, "idle", "check", "settings.about.checkingUpdates", null],
  [
    { state: "available", version },
    "idle",
    "download",
    "updateReady.download",
    "settings.about.updateAvailable",
  ],
  [
    { state: "available", version },
    "pending",
    "download",
    "updateReady.download",
    "updateReady.downloading.title",
  ],
  [{ state: "ready" }, "idle", "check", "settings.about.checkUpdates", "updateReady.installing.title"],
  [failed("check"), "idle", "check", "updateReady.retry", "updateReady.failed.check.title"],
  [failed("check"), "pending", "check", "settings.about.checkingUpdates", null],
  [failed("install"), "idle", "install", "updateReady.retry", "updateReady.failed.install.title"],
])("%j, %s: offers to %s", (status, pending, action, label, caption) => {
  const control = updateControl(status, pending === "pending", false);
  expect(control).toMatchObject({ action, label });
  // A missing caption is turned into null, so it can be compared with the table.
  expect(control?.caption?.key ?? null).toBe(caption);
  // The expected flag is worked out instead of listed: an available update can be pressed when
  // idle but not when pending, and "checking" or "ready" cannot be pressed even when idle.
  const canPress = pending === "idle" && !["checking", "ready"].includes(status.state);
  expect(control?.disabled).toBe(!canPress);
});

it("offers nothing where something else updates the application", () => {
  expect(updateControl({ state: "disabled" }, false, false)).toBeNull();
});
