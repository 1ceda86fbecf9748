/*
 * Feeds applyDevRelayOrExit a queue of tool results and collects the printed lines and exit codes,
 * so the test process itself goes on. The last value of a row is the expected error text, or null
 * when the start goes on.
 */
import { expect, it } from "vitest";
import type { ProcessRunResult } from "../process/runner";
import { applyDevRelayOrExit, DEV_RELAY_UNSUPPORTED } from "./dev-relay";

const exited = (code: number, stdout: string): ProcessRunResult => ({
  status: "exited",
  code,
  stdout,
  stderr: "",
});
const tooSlow: ProcessRunResult = { status: "failed", message: "timed out" };
const FAILED = "Runtime relay configuration failed";

it.each<[string, ProcessRunResult[], string | null]>([
  ["goes on once the relay is written", [exited(0, " ok\n")], null],
  ["waits longer for a tool that was too slow", [tooSlow, exited(0, "ok")], null],
  ["ends with a tool that never answers", [tooSlow, tooSlow], FAILED],
  ["ends with a tool that fails", [exited(1, "ok")], FAILED],
  ["says what a configuration may not hold", [exited(0, "unsupported")], DEV_RELAY_UNSUPPORTED],
])("%s", async (_, answers, message) => {
  const printed: string[] = [];
  const codes: number[] = [];
  const goesOn = await applyDevRelayOrExit(
    {
      location: { userData: "/data" },
      services: { runtimeRelay: "ws://127.0.0.1:1/runtime" },
      command: "mivo",
      // A run beyond the listed answers would get "ok", so the row with two slow answers also
      // proves that no third run is made.
      run: async () => answers.shift() ?? exited(0, "ok"),
    },
    { report: (line) => printed.push(line), exit: (code) => codes.push(code) },
  );
  expect(goesOn).toBe(message === null);
  // An empty queue shows that the tool was run again after a slow answer.
  expect(answers).toEqual([]);
  expect(codes).toEqual(message === null ? [] : [1]);
  expect(printed).toEqual(
    message === null
      ? []
      : [`Mivo: could not set [relay] url in /data/runtime/runtime.toml: Error: ${message}`],
  );
});
