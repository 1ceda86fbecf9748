import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { currentPowerEpoch } from "@mivo/shared/runtime/calling/power-epoch";
import { beforeEach, expect, it, vi } from "vitest";
import { createRecordsCatchUp } from "./records-catch-up";
import { getSyncNotice } from "./sync-notice";

const tools = {} as RuntimeCaller;
let sleepOrWake: (event: "suspend" | "resume") => void;
let loading: boolean;
let ends: ((ok: boolean) => void)[];
let catchUp: ReturnType<typeof createRecordsCatchUp>;
const reload = vi.fn();

beforeEach(() => {
  vi.useFakeTimers({ now: 5000 });
  loading = false;
  ends = [];
  reload.mockClear();
  currentPowerEpoch({
    onPowerEvent: (listener: (event: never) => void) => {
      sleepOrWake = listener as typeof sleepOrWake;
      return () => {};
    },
  } as never);
  catchUp = createRecordsCatchUp({
    copy: {
      hasBrowserCopy: true,
      restoredSyncTime: () => 77,
      canCatchUp: () => true,
      catchUp: () => new Promise((resolve) => ends.push(resolve)),
    },
    schedule(work, ms) {
      const timer = setTimeout(work, ms);
      return () => clearTimeout(timer);
    },
    live: () => true,
    scope: () => scope.signal,
    loading: () => loading,
    activeTools: () => tools,
    reload,
  });
  const scope = new AbortController();
  return () => {
    catchUp.stop();
    vi.useRealTimers();
  };
});

it("catches up once after a wake, and after the load that it fell into", async () => {
  sleepOrWake("suspend");
  sleepOrWake("resume");
  sleepOrWake("resume");
  await vi.advanceTimersByTimeAsync(100);
  expect(ends).toHaveLength(1);

  ends[0]?.(true);
  loading = true;
  sleepOrWake("resume");
  await vi.advanceTimersByTimeAsync(100);
  expect(ends).toHaveLength(1);
  loading = false;
  void catchUp.catchUp();
  expect(ends).toHaveLength(2);
});

it("says that records may be old until they were read and changes are subscribed to", async () => {
  const finish = catchUp.beginLoad(new AbortController().signal);
  await vi.advanceTimersByTimeAsync(1000);
  expect(getSyncNotice()).toEqual({ kind: "updating" });
  finish?.(true);
  await vi.advanceTimersByTimeAsync(9000);
  expect(getSyncNotice()).toMatchObject({ kind: "stale", when: 6000 });
  catchUp.subscription("confirmed");
  expect(getSyncNotice()).toBeNull();

  catchUp.subscription("lost");
  const stale = getSyncNotice();
  expect(stale).toMatchObject({ kind: "stale", when: Date.now() });
  if (stale?.kind === "stale") stale.retry();
  expect(reload).toHaveBeenCalledWith(true);
});
