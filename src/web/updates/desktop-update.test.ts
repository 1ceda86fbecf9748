/*
 * Drives the update follower through a fake bridge and reads the outcome from the toast store. The
 * test keeps the listener that the follower registers, then pushes statuses through it as the main
 * process would.
 */
import type { UpdateStatus } from "@mivo/shared/bridge/contract";
import type { MivoBridge } from "@mivo/shared/bridge/members";
import { afterEach, expect, it } from "vitest";
import { setBridgeSource } from "../device/bridge";
import { toastStore } from "../ui/toasts";
import { followDesktopUpdate } from "./desktop-update";

afterEach(() => setBridgeSource(null));

it("tells of a download that failed until there is something newer to tell", async () => {
  let push = (_status: UpdateStatus) => {};
  setBridgeSource({
    features: {},
    // This first answer raises no toast, so what is shown later comes from the pushes alone.
    updateStatus: async () => ({ state: "none" }),
    onUpdateReady(listener: typeof push) {
      push = listener;
    },
  } as unknown as MivoBridge);
  await followDesktopUpdate();
  const shown = () => toastStore.getSnapshot().map(({ title }) => title.key);
  push({ state: "failed", stage: "download", failureId: 1, reported: true });
  expect(shown()).toEqual(["updateReady.failed.download.title"]);
  push({ state: "available", version: "1.2.3" });
  expect(shown()).toEqual([]);
  // The id has to differ from the first one: a failure that was already notified raises no second
  // toast, even after its toast was dismissed.
  push({ state: "failed", stage: "download", failureId: 2, reported: true });
  expect(shown()).toHaveLength(1);
});
