/*
 * Exercises the Runtime client from both sides: against a real daemon started through a process
 * runner, and against a faked connection whose retries fire on demand. Each `open` helper stores
 * its client in the shared `client` variable, which `afterEach` closes. Handled errors are
 * collected in `reports`, emptied before every test, so that a test can check what was reported as
 * well as what a call threw.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ConnectionResult } from "@mivo/shared/bridge/contract";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { buildTestRuntime } from "../../../platform/runtime/src/daemon/testing";
import { observeHandledErrors } from "../process/errors";
import { createProcessRunner } from "../process/runner";
import { createRuntimeClient, type RuntimeClient, type RuntimeClientOptions } from "./client";
import { createConnectionStore } from "./connection-store";
import { connectDaemon } from "./daemon-connect";
import { readDaemonRecord } from "./daemon-record";
import { mainHarnesses } from "./harnesses";
import { stopRuntime } from "./lifecycle";

let client: RuntimeClient | undefined;
let reports: Record<string, unknown>[];

beforeEach(() => {
  reports = [];
  observeHandledErrors(async (error, context) => reports.push({ text: String(error), ...context }));
});
afterEach(async () => {
  await client?.close();
  observeHandledErrors(async () => {});
});

describe("with a real Runtime", () => {
  let directory: string;
  let tool: string;
  // Builds the runner at each call, because `directory` has no value until `beforeAll` has run.
  // The daemon then keeps its record in that temporary directory, where the kill test reads it.
  const run = (...[command, args, options]: Parameters<ReturnType<typeof createProcessRunner>>) =>
    createProcessRunner({ ...process.env, MIVO_RUNTIME_DIR: directory })(
      process.execPath,
      [command, ...args],
      options,
    );

  beforeAll(async () => {
    directory = await mkdtemp(join(tmpdir(), "mivo-client-"));
    tool = await buildTestRuntime();
  });
  afterAll(async () => {
    // The daemon is stopped before its directory goes, since stopping it needs that directory.
    await stopRuntime(tool, run, directory);
    await rm(directory, { recursive: true, force: true });
  });

  function open(more: Partial<RuntimeClientOptions> = {}) {
    const connect = vi.fn(() => connectDaemon(tool, run));
    // The store calls `connect` once as it is created, so the count already stands at 1 before any
    // loss.
    const store = createConnectionStore(connect);
    const changed = vi.fn();
    client = createRuntimeClient({
      connection: store.current,
      rediscover: store.reconnect,
      changed,
      ...more,
    });
    return { client, connect, changed };
  }

  const draft = (id: string) => ({
    name: "records_put",
    arguments: { collection: "drafts", id, value: { text: "hi" } },
  });

  it("hears of changes, and comes back by itself after the daemon was killed", async () => {
    const reopened = vi.fn();
    const { client, connect, changed } = open({ reopened });
    const id = newUuidV7();
    await client.tools.connection.callTool(draft(id));
    await vi.waitFor(() => expect(changed).toHaveBeenCalledWith(expect.objectContaining({ id, version: 1 })));
    const epoch = client.tools.connection.connectionEpoch?.();

    // Node refuses NaN as a process id, so a missing record fails the test here instead of
    // signalling some process.
    process.kill((await readDaemonRecord(directory))?.pid ?? Number.NaN, "SIGKILL");
    // The first open counts as well: one call for the start and one for the return after the kill.
    await vi.waitFor(() => expect(reopened).toHaveBeenCalledTimes(2));
    // The second connect comes from `rediscover`. Asking `store.current` again would only have
    // given the dead daemon's address.
    expect(connect).toHaveBeenCalledTimes(2);
    expect(client.tools.connection.connectionEpoch?.()).not.toBe(epoch);
    const later = newUuidV7();
    await client.tools.connection.callTool(draft(later));
    await vi.waitFor(() => expect(changed).toHaveBeenCalledWith(expect.objectContaining({ id: later })));
  });

  it("stays open after a refusal, and lists the AI apps", async () => {
    const retired = vi.fn();
    const { client } = open({ retired });
    await expect(client.tools.connection.callTool({ name: "records_get", arguments: {} })).rejects.toThrow(
      /collection/,
    );
    expect(await mainHarnesses(client.tools, () => 0)()).toHaveProperty("harnesses");
    // A refusal is an answer of the protocol, so `callTool` neither retires the client nor moves
    // the epoch.
    expect([retired.mock.calls.length, client.tools.connection.connectionEpoch?.()]).toEqual([0, 0]);
  });

  it("keeps its epoch when a caller's time runs out on an awake computer, and moves it for a lost one", async () => {
    // This schedule drops every retry, so no timer can open a client between the epoch checks.
    const { client } = open({ schedule: () => () => {} });
    await client.tools.connection.callTool(draft(newUuidV7()));
    // Aborted before the call starts, with the reason that a time limit would give.
    const signal = AbortSignal.abort(new DOMException("time", "TimeoutError"));
    await expect(client.tools.connection.callTool(draft(newUuidV7()), { signal })).rejects.toMatchObject({
      name: "TimeoutError",
    });
    expect(client.tools.connection.connectionEpoch?.()).toBe(0);
    // `reconnect` moves the epoch by exactly one, from 0 to 1, whether or not a client is open.
    client.reconnect();
    expect(client.tools.connection.connectionEpoch?.()).toBe(1);
  });
});

describe("while there is no Runtime", () => {
  const FAILURE: ConnectionResult = { error: "mivo was not found" };

  /** A client whose retries happen when the test says so. */
  function open(results: readonly ConnectionResult[], more: Partial<RuntimeClientOptions> = {}) {
    const delays: number[] = [];
    let retry = () => {};
    const left = [...results];
    // Serves as both `connection` and `rediscover`, so its count covers either way of connecting.
    // Once `results` has run out, each further try fails.
    const connect = vi.fn(async () => left.shift() ?? FAILURE);
    client = createRuntimeClient({
      connection: connect,
      rediscover: connect,
      changed: () => {},
      schedule(run, delay) {
        delays.push(delay);
        retry = run;
        return () => {};
      },
      ...more,
    });
    // Looks `retry` up when called, since each scheduled retry replaces it.
    return { client, connect, delays, retry: () => retry() };
  }

  it("waits longer after each failure, and fails calls at once meanwhile", async () => {
    const { client, delays, retry, connect } = open([]);
    for (let failures = 1; failures <= 7; failures++) {
      await vi.waitFor(() => expect(delays).toHaveLength(failures));
      // The seventh retry is left pending, because calls fail at once only while a retry is
      // waiting.
      if (failures < 7) retry();
    }
    // The wait doubles from 1000; the sixth would be 32,000 and is held at 30,000, as is the
    // seventh.
    expect(delays).toEqual([1000, 2000, 4000, 8000, 16_000, 30_000, 30_000]);
    const asked = connect.mock.calls.length;
    const call = client.tools.connection.callTool({ name: "records_list", arguments: {} });
    await expect(call).rejects.toMatchObject({ message: "mivo was not found", code: "runtime_unreachable" });
    expect(connect).toHaveBeenCalledTimes(asked);
    expect(reports[0]).toMatchObject({
      site: "main.runtime.open",
      runtimeOpen: { stage: "other", generation: 1 },
    });
  });

  it("leaves an open that a reconnect overtook to fail alone", async () => {
    let answer = (_: ConnectionResult) => {};
    const first = new Promise<ConnectionResult>((resolve) => {
      answer = resolve;
    });
    const connection = vi.fn().mockReturnValueOnce(first).mockResolvedValue(FAILURE);
    const { client, delays } = open([], { connection });
    // Joins the open begun at creation, which still waits for `first`.
    const call = client.tools.connection.callTool({ name: "records_list", arguments: {} });
    client.reconnect();
    await vi.waitFor(() => expect(delays).toHaveLength(1));
    // The overtaken try gets its answer only now, after the newer one has failed and scheduled its
    // retry.
    answer(FAILURE);
    await expect(call).rejects.toThrow("The Runtime connection was cancelled");
    // The single report is the newer try's; the overtaken one adds neither a report nor a retry.
    expect(reports).toHaveLength(1);
  });

  it("is closed once Mivo quits", async () => {
    const { client, delays } = open([], { quitting: () => true });
    const call = client.tools.connection.callTool({ name: "records_list", arguments: {} });
    await expect(call).rejects.toThrow("main's Runtime client is closed");
    // The open is refused before an attempt exists, so there is no failure to schedule a retry
    // for.
    expect(delays).toEqual([]);
  });
});
