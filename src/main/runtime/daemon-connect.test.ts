/*
 * Drives connectDaemon with process runners under the test's control and checks the connection or
 * failure that comes back. Some cases hand over a finished ProcessRunResult, which makes the exit
 * exact; others run a bash script through createProcessRunner, so that streamed stderr, exit codes
 * and descriptor 3 take the real path. The last group adds an account, whose unlock decides
 * whether a connection already read is given out.
 */
import { homedir } from "node:os";
import { describe, expect, it, vi } from "vitest";
import { createProcessRunner, type ProcessRunner, type ProcessRunResult } from "../process/runner";
import { type AccountUnlock, connectDaemon, parseConnectOutput, startupExitDetail } from "./daemon-connect";

const CONNECTION = { url: "http://127.0.0.1:4123", token: "t" };
const SUCCESS = `echo '${JSON.stringify(CONNECTION)}'`;
const DENIED = { error: "Access to the OS credential store was denied", code: "credential_store_denied" };
const LOW_MEMORY = { error: "the computer is low on memory", code: "out_of_resources", resource: "memory" };
const QUITTING = { error: "Mivo is quitting" };

/** Runs the script in place of the tool. */
const scripted =
  (script: string): ProcessRunner =>
  (_, args, options) =>
    createProcessRunner({ PATH: process.env.PATH })(
      "bash",
      ["--norc", "-c", script, "mivo", ...args],
      options,
    );

/**
 * Starts no process and never calls onOutput, so the phase stays undefined in cases built on this.
 */
const ended =
  (result: ProcessRunResult): ProcessRunner =>
  async () =>
    result;
const exited = (code: number | null, stderr = "") => ended({ status: "exited", code, stdout: "", stderr });

it("passes progress on as it comes, a line in two pieces included, and gives the connection", async () => {
  const states: string[] = [];
  // The pause tears one JSON line in two, which progressReader must join again, while "starting
  // up" is no JSON and must be skipped. The test on "$*" makes the script fail if the arguments
  // differ.
  const script = `echo "starting up" >&2; printf '{"state":"waiting_' >&2; sleep 0.05; printf 'for_credentials"}\\n{"state":"starting"}' >&2
    [ "$*" = "daemon connect --json" ] && ${SUCCESS}`;
  const result = await connectDaemon("mivo", scripted(script), (state) => states.push(state));
  expect(result).toEqual(CONNECTION);
  // The last state, "starting", has no newline after it, so it stays in the reader's rest and is
  // not passed on.
  expect(states).toEqual(["waiting_for_credentials"]);
});

/**
 * The denial stands first, yet the disk must win, because readFailedExit looks for
 * out_of_resources before any other code. The torn third line must not spoil the two before it.
 */
const full = '{"code":"credential_store_denied"}\n{"code":"out_of_resources","resource":"disk"}\n{oops';

it.each<[string, ProcessRunner, object]>([
  ["a full disk, whatever else is said", exited(1, full), { code: "out_of_resources", resource: "disk" }],
  ["Windows without memory", exited(3221225773), LOW_MEMORY],
  ["a refused credential store", exited(1, '{"code":"credential_store_denied"}'), DENIED],
  ["an end by a signal", exited(null), { error: "mivo daemon connect failed with exit code null" }],
  [
    "a start without memory",
    ended({ status: "not-started", notFound: false, message: "", errno: "EAGAIN" }),
    LOW_MEMORY,
  ],
  [
    "no tool",
    (_, args) => createProcessRunner({})(`${homedir()}/none/mivo`, args),
    { error: 'mivo was not found at "~/none/mivo"' },
  ],
  ["an abort", ended({ status: "failed", message: "cancelled" }), QUITTING],
])("says why there is no connection: %s", async (_, run, error) => {
  expect(await connectDaemon(`${homedir()}/none/mivo`, run)).toMatchObject(error);
});

it("keeps the last words of a tool that died before any progress for problem reports only", async () => {
  // Four lines once trimmed, of which the tail keeps the last three, so "1" falls away.
  const stderr = `1\n2\nsee http://127.0.0.1:1/x?token=abc\nno ${homedir()}/x\n`;
  const result = await connectDaemon("mivo", exited(2, stderr));
  // Compares the exact keys, since the exit detail lives in a WeakMap beside the result and must
  // not become a field of it.
  expect(Object.keys(result)).toEqual(["error"]);
  expect(startupExitDetail(result)).toEqual({ exit_code: 2, stderr_tail: "2\nsee [url]\nno ~/x" });

  // The echoed state ends with a newline, so a phase is known: it goes into the message, and no
  // exit detail is stored.
  const progressed = await connectDaemon("mivo", scripted(`echo '{"state":"starting"}' >&2; exit 2`));
  expect(progressed).toMatchObject({
    error: expect.stringMatching(/^mivo daemon connect failed phase=starting with exit code 2/),
  });
  expect(startupExitDetail(progressed)).toBeUndefined();
});

it.each([
  ["hello", "mivo daemon connect printed output that is not JSON"],
  [
    '{"url":"http://localhost:4123","token":"t"}',
    "mivo daemon connect printed JSON without a valid url and token",
  ],
  [
    '{"url":"http://127.0.0.1:4123","token":""}',
    "mivo daemon connect printed JSON without a valid url and token",
  ],
])("refuses the reply %s", (stdout, error) => {
  expect(parseConnectOutput(stdout)).toEqual({ error });
});

describe("with an account file that the Runtime keeps the key of", () => {
  // The script writes the key bytes to descriptor 3 before it prints a good reply, so a failure
  // here comes from the account step.
  const connect = (bytes: number, unlock: AccountUnlock["unlock"], signal = new AbortController().signal) =>
    connectDaemon("mivo", scripted(`head -c ${bytes} /dev/zero >&3; ${SUCCESS}`), undefined, {
      unlock,
      signal,
    });

  it("connects only when the key opens the file", async () => {
    const unlock = vi.fn(async () => {});
    expect(await connect(32, unlock)).toEqual(CONNECTION);
    expect(unlock).toHaveBeenCalledWith(Buffer.alloc(32), expect.any(Function), expect.any(AbortSignal));
    // This unlock would succeed, so the denial shows that 31 bytes never reach it as a key.
    expect(await connect(31, unlock)).toEqual(DENIED);
    expect(await connect(32, () => Promise.reject(new Error("wrong key")))).toEqual(DENIED);
  });

  it("says that Mivo is quitting when it quits meanwhile", async () => {
    const quit = new AbortController();
    // Resolves although it aborts, so only the second look at the signal, after the unlock, can
    // turn this success into QUITTING.
    const unlock = async () => quit.abort();
    expect(await connect(32, unlock, quit.signal)).toEqual(QUITTING);
  });
});
