/*
 * Drives the connection loop by hand, through its retries, the saved copy and a regained
 * connection. The loop gets scripted answers and a scheduler that records each delay instead of
 * waiting, so a test runs the pending callback itself. Read-only mode, the relay status and the
 * connection result live in shared stores, which are set before a loop starts and reset after each
 * test.
 */
import type { ConnectionResult } from "@mivo/shared/bridge/contract";
import { afterEach, expect, it, vi } from "vitest";
import { relayStatusStore } from "../runtime/computer-presence";
import { getConnectionResult, setConnectionResult } from "../stores/connection";
import { isReadOnly } from "../ui/read-only";
import { createConnectionLoop } from "./connection-loop";

const connection = { url: "https://relay.example/mcp", token: "t" };
const away = { error: "The computer is away" };

/** A loop whose next answers and waits the test decides. */
function createLoop(answers: ConnectionResult[], hasCopy = true) {
  const waits: number[] = [];
  let endWait = () => {};
  const suspend = vi.fn();
  const connected = vi.fn();
  const loop = createConnectionLoop({
    isLive: () => true,
    schedule(callback, ms) {
      waits.push(ms);
      endWait = callback;
      return () => {
        endWait = () => {};
      };
    },
    // With no scripted answer left, the computer stays away.
    reconnect: async () => answers.shift() ?? away,
    copy: { hasCopy: async () => hasCopy, paint: async () => true },
    suspend,
    focused: () => null,
    connected,
  });
  const retry = async () => {
    endWait();
    await vi.waitFor(() => expect(answers).toEqual([]));
    // The answers may be used up before the loop has dealt with the last one; a timer turn lets
    // its remaining promise steps run.
    await new Promise((resolve) => setTimeout(resolve));
  };
  return { loop, waits, suspend, connected, retry };
}

afterEach(() => {
  relayStatusStore.set(null);
  setConnectionResult(null);
});

it("shows the saved copy while the computer is away, and asks for it less and less often", async () => {
  relayStatusStore.set({ lastSeen: 1, copy: true });
  const answers: ConnectionResult[] = [];
  const { loop, waits, suspend, connected, retry } = createLoop(answers);
  await loop.start(async () => away);
  expect([isReadOnly(), getConnectionResult()]).toEqual([true, away]);
  // The start plans the first wait and six retries plan one each, which makes seven: doubled from
  // 1000 up to 16,000, then capped at 30,000. The copy is already shown by then, so suspend is not
  // called again.
  for (let attempt = 0; attempt < 6; attempt++) await retry();
  expect(waits).toEqual([1000, 2000, 4000, 8000, 16_000, 30_000, 30_000]);
  expect(suspend).toHaveBeenCalledOnce();

  answers.push(connection);
  await retry();
  expect(connected).toHaveBeenCalledExactlyOnceWith(connection);
  // Still seven waits: a connection ends the retrying.
  expect([isReadOnly(), waits.length]).toEqual([false, 7]);
  loop.stop();
});

it.each([
  ["is not known to be away", null, true],
  ["left no copy", { lastSeen: 1, copy: true }, false],
])("shows nothing old of a computer that %s", async (_why, status, hasCopy) => {
  relayStatusStore.set(status);
  const { loop, waits, suspend } = createLoop([], hasCopy);
  await loop.start(async () => away);
  expect([isReadOnly(), waits, suspend.mock.calls]).toEqual([false, [], []]);
  loop.stop();
});
