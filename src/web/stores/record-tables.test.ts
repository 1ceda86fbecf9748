/*
 * Checks what the loader of the record tables shows when loading fails, using fake timers and a
 * caller that can be switched between broken and working. The tool list it offers decides whether
 * a failure counts as passing trouble or as an outdated Runtime.
 */
import { callerOver } from "@mivo/shared/runtime/calling/call";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { setCurrentRuntime } from "./current-runtime";
import { setRecordsOwner, setRecordsTools } from "./record-session";
import { rereadRecordTables, setSessionRestartHandler, startRecordTables } from "./record-tables";
import { recordsErrorStore } from "./records";

const restart = vi.fn();
let isBroken: boolean;
let tools: readonly string[];
let release: () => void;

const caller = callerOver({
  listTools: async () => ({ tools: tools.map((name) => ({ name, inputSchema: {} })) }),
  callTool: async () =>
    isBroken
      ? {
          isError: true,
          structuredContent: { error: { data: { code: "internal_error", message: "broken" } } },
        }
      : { structuredContent: { records: [], next_after: null } },
});

beforeEach(() => {
  vi.useFakeTimers();
  setSessionRestartHandler(restart);
  restart.mockClear();
  isBroken = true;
  tools = ["records_list"];
});
afterEach(() => {
  release();
  setRecordsTools(null);
  setRecordsOwner(null);
  setCurrentRuntime(null);
  vi.useRealTimers();
});

async function start(): Promise<void> {
  setCurrentRuntime(caller);
  setRecordsTools(caller);
  release = startRecordTables({ user_id: "mia", organization_id: "acme" });
  // Advancing by 0 ms lets the promises of the first load finish without firing a retry timer.
  await vi.advanceTimersByTimeAsync(0);
}
const error = () => recordsErrorStore.getSnapshot();

it("tries a failed load again three times over a new session, then says why it failed", async () => {
  await start();
  // The passes have retry 0, 1 and 2. Each wait ends in a restart and another failed load, so the
  // next pass finds one restart more.
  for (const [retry, wait] of [1000, 2000, 4000].entries()) {
    expect(error()).toEqual({ code: "reconnecting" });
    expect(restart).toHaveBeenCalledTimes(retry);
    await vi.advanceTimersByTimeAsync(wait);
  }
  expect(error()).toEqual({ code: "invalid", details: "records_list: internal_error" });
  // A further minute shows that no fourth retry was planned.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(restart).toHaveBeenCalledTimes(3);

  // Asking by hand still works after the retries have been used up.
  isBroken = false;
  rereadRecordTables();
  await vi.advanceTimersByTimeAsync(0);
  expect(error()).toBeNull();
});

it("says at once that a Runtime is too old for records", async () => {
  tools = ["state_list"];
  await start();
  expect(error()).toEqual({ code: "outdated" });
});
