/*
 * Runs `openRuntime` against a scripted tool, `fixtures/mivo.mjs`, with real processes and files
 * in a new folder for each test. `TEST_MODE` picks how the tool misbehaves, and the tool's
 * `commands.txt` shows what it was asked. Handled errors land in `reports`, and each Runtime from
 * `open` lands in `opened`, so that `afterEach` can stop its daemon before the folder with its
 * record goes away.
 */
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { observeHandledErrors } from "../process/errors";
import { createProcessRunner } from "../process/runner";
import { isPidInUse } from "../process/start-time";
import { readDaemonRecord } from "./daemon-record";
import { runtimeEnvironment } from "./environment";
import { openRuntime, QUIT_BOUND_MS, type RuntimeOptions, type RuntimeSide } from "./lifecycle";

const command = fileURLToPath(new URL("fixtures/mivo.mjs", import.meta.url));
const QUITTING = { error: "Mivo is quitting" };

let userData: string;
let runtimeDirectory: string;
let reports: unknown[];
let opened: RuntimeSide[];
/**
 * The environment and the telemetry check both read this through functions, so a test can flip it
 * while a Runtime is open.
 */
let isOff: boolean;

beforeEach(async () => {
  userData = await mkdtemp(join(tmpdir(), "mivo-lifecycle-"));
  runtimeDirectory = join(userData, "runtime");
  reports = [];
  opened = [];
  isOff = false;
  observeHandledErrors(async (error, { startupExitCodes }) =>
    reports.push([String(error), startupExitCodes]),
  );
});

afterEach(async () => {
  for (const runtime of opened) await runtime.stop();
  observeHandledErrors(async () => {});
  await rm(userData, { recursive: true, force: true });
});

function open(mode = "", more: Partial<RuntimeOptions> = {}): RuntimeSide {
  const env = runtimeEnvironment({
    userData,
    packaged: true,
    relay: undefined,
    env: { PATH: process.env.PATH },
    runtimeTelemetryOff: () => isOff,
  });
  const runtime = openRuntime({
    command,
    run: createProcessRunner(Object.assign(env, { TEST_MODE: mode }), { logger: { debug() {}, warn() {} } }),
    runtimeDirectory,
    fetchHealth: fetch,
    // Stays false, so a `QUITTING` answer in these tests comes from a stopped Runtime's own
    // signal.
    isQuitting: () => false,
    mustTelemetryBeOff: () => isOff,
    ...more,
  });
  opened.push(runtime);
  return runtime;
}

const commands = async () =>
  (await readFile(join(runtimeDirectory, "commands.txt"), "utf8")).trim().split("\n");
const daemonPid = async () => (await readDaemonRecord(runtimeDirectory))?.pid ?? 0;

it("starts a daemon, joins it again, and stops it; then it needs a restart", async () => {
  const runtime = open();
  const connection = await runtime.connect();
  expect(connection).toMatchObject({ url: expect.stringMatching(/^http:\/\/127\.0\.0\.1:\d+$/) });
  const pid = await daemonPid();
  expect(await runtime.connect()).toEqual(connection);
  await runtime.stop();
  await vi.waitFor(() => expect(isPidInUse(pid)).toBe(false));
  expect(await runtime.connect()).toEqual(QUITTING);
  // The stopped Runtime's signal stays aborted; a restart puts a new Runtime with a new signal in
  // its place.
  runtime.restart();
  expect(await runtime.connect()).toHaveProperty("token");
});

it("quits in time although connecting and stopping hang", async () => {
  const runtime = open("hang");
  // Keeps `afterEach` from stopping the hanging tool a second time.
  opened = [];
  const connecting = runtime.connect();
  // Resolves once the tool has written down a command, so the stop hits a connect that is under
  // way.
  await vi.waitFor(commands);
  const started = Date.now();
  await runtime.stop();
  // Three seconds for the answer; another five would pass if the tool were only asked to end.
  expect(Date.now() - started).toBeLessThan(QUIT_BOUND_MS);
  expect(await connecting).toEqual(QUITTING);
});

it("ends a daemon that does not obey, but no stranger that got its id", async () => {
  const runtime = open("deaf");
  await runtime.connect();
  const pid = await daemonPid();
  const file = join(runtimeDirectory, "run/daemon.json");
  const record = await readFile(file, "utf8");
  // The id is the daemon's, but the start time lies a minute back, so the record describes another
  // process and the daemon must be spared.
  await writeFile(file, JSON.stringify({ pid, started_at: new Date(Date.now() - 60_000).toISOString() }));
  await runtime.stop();
  expect(isPidInUse(pid)).toBe(true);

  await writeFile(file, record);
  // A second stop works on the same Runtime, because `daemon stop` goes through the plain runner
  // and not the aborted one.
  await runtime.stop();
  expect(isPidInUse(pid)).toBe(false);
});

it("restarts a daemon that sends telemetry although it must not, and trusts a verified one", async () => {
  const fetchHealth = vi.fn(fetch);
  const runtime = open("", { fetchHealth });
  // With `isOff` still false, this connect skips the health check and the daemon may send.
  const sending = runtime.connect();
  await sending;
  const sendingPid = await daemonPid();

  isOff = true;
  const reconnect = vi.fn(runtime.connect);
  const check = runtime.reconnectForTelemetry({ current: () => sending, reconnect });
  // Two triggers at once must lead to one reconnect. That connect finds the old daemon still
  // sending, stops it, and starts another, which it records as verified.
  await Promise.all([check(), check()]);
  expect(reconnect).toHaveBeenCalledTimes(1);
  expect(await daemonPid()).not.toBe(sendingPid);

  fetchHealth.mockClear();
  expect(await runtime.connect()).toHaveProperty("token");
  // Port, process id and start time match the verified daemon, so its record on disk is enough.
  expect(fetchHealth).not.toHaveBeenCalled();
});

it("starts the very first daemon without telemetry when it must be off", async () => {
  isOff = true;
  expect(await open().connect()).toHaveProperty("token");
  // No `daemon stop` in between: the first daemon already passed the check.
  expect(await commands()).toEqual(["daemon connect --json", "daemon"]);
});

it("refuses a daemon that sends telemetry even after a restart", async () => {
  isOff = true;
  const error = "Could not turn telemetry off in the Runtime";
  expect(await open("talkative").connect()).toEqual({ error });
  // One connect finds telemetry on, and one more follows the restart; after that it gives up with
  // an error instead of trying on.
  expect((await commands()).filter((line) => line === "daemon connect --json")).toHaveLength(2);
  expect(reports).toEqual([[`Error: ${error}`, undefined]]);
});

it("reports a Runtime that dies at each start once, until it has worked again", async () => {
  const onStartupExits = vi.fn();
  const runtime = open("die", { listener: { onStartupExits } });
  // The first two exits are just collected, the third reaches `STARTUP_EXIT_LIMIT` and is reported
  // with codes 2, 2, 2, and the fourth adds nothing.
  for (let attempt = 0; attempt < 4; attempt++) await runtime.connect();
  expect(reports).toEqual([["Error: Bundled Runtime exited before its first progress frame", [2, 2, 2]]]);
  expect(onStartupExits.mock.calls).toEqual([
    [Array(3).fill({ exit_code: 2, stderr_tail: expect.stringContaining("no such store") })],
  ]);
});
