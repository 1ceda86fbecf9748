/*
 * Runs the waiting process for real: a shell script lies where the tool is looked up, and
 * `startRuntimeAhead` spawns it. The tests then send commands through the returned runner, whose
 * fallback gives `BY_ITSELF`, so that result shows that the waiting process did not do the
 * command. Two tests also follow the process id, because the child is detached and could outlive
 * them.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { readDaemonRecord } from "../../../platform/runtime/src/daemon/daemon-record";
import { buildTestRuntime } from "../../../platform/runtime/src/daemon/testing";
import type { ProcessRunResult } from "../process/runner";
import { isPidInUse } from "../process/start-time";
import { type HeadStart, startRuntimeAhead } from "./head-start";

const BY_ITSELF: ProcessRunResult = { status: "failed", message: "run by itself" };
const WAIT = { timeout: 30_000 };
const CONNECT = ["daemon", "connect", "--json"];

let root: string;
beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), "mivo-ahead-"));
});
afterEach(() => rm(root, { recursive: true, force: true }));

/** Starts the tool ahead; what it does not do fails. */
async function startAhead(script: string): Promise<ReturnType<HeadStart>> {
  const launcher = join(root, "vendor/mivo/mivo");
  await mkdir(dirname(launcher), { recursive: true });
  await writeFile(launcher, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  const build = { packaged: false, version: "1.2.0", platform: process.platform };
  const locator = { ...build, resourcesPath: root, appPath: root };
  const location = { userData: root, packaged: false, env: process.env, relay: undefined };
  return startRuntimeAhead(location, locator)(async () => BY_ITSELF);
}

/**
 * `exec` keeps the shell's process id, so the id that the quitting test writes down is also the
 * tool's; `"$@"` hands on `__await-orders`.
 */
const tool = async () => `exec "${process.execPath}" "${await buildTestRuntime()}" "$@"`;

it("has one process prepare the daemon and become it", async () => {
  const run = await startAhead(await tool());
  // Has to match what was given ahead word for word: `packaged: false` makes the mode
  // `preserve-services`, and another mode would fall through to `BY_ITSELF`.
  const plan = await run("mivo", ["__store-plan", "preserve-services"]);
  expect(plan).toMatchObject({ code: 0, stdout: JSON.stringify({ root, action: "initialize" }) });
  const connected = await run("mivo", CONNECT, { stdin: "mine" });
  const { url, token } = JSON.parse(connected.status === "exited" ? connected.stdout : "");
  const headers = { authorization: `Bearer ${token}` };
  const { pid } = await (await fetch(`${url}/health`, { headers })).json();
  expect(readDaemonRecord(join(root, "runtime"))?.pid).toBe(pid);
  // The process that became the daemon takes no second connect, so this one reaches the fallback.
  expect(await run("mivo", CONNECT)).toBe(BY_ITSELF);
  await fetch(`${url}/daemon/stop`, { method: "POST", headers });
  await vi.waitFor(() => expect(isPidInUse(pid)).toBe(false), WAIT);
});

it("leaves no process behind when Mivo quits before there is a daemon", async () => {
  const run = await startAhead(`echo $$ > "${root}/pid"; ${await tool()}`);
  const quitting = new AbortController();
  const connected = run("mivo", CONNECT, { signal: quitting.signal });
  // A missing file rejects, and so does an empty one, since `Number("")` is 0; both are tried
  // again until the id is there.
  const pid = await vi.waitFor(
    async () => Number(await readFile(join(root, "pid"), "utf8")) || Promise.reject(),
    WAIT,
  );
  // Aborting ends the wait without an outcome, upon which the runner closes the channel and the
  // process has to end by itself.
  quitting.abort();
  expect(await connected).toBe(BY_ITSELF);
  await vi.waitFor(() => expect(isPidInUse(pid)).toBe(false), WAIT);
});

it("runs a command by itself when the waiting process has died", async () => {
  expect(await (await startAhead("exit 1"))("mivo", CONNECT)).toBe(BY_ITSELF);
});
