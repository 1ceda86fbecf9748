import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { SCHEMA_VERSION } from "@mivo/shared/store-schema/version";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { buildTestRuntime } from "../../../platform/runtime/src/daemon/testing";
import { createProcessRunner, type ProcessRunner } from "../process/runner";
import { isPidInUse, ownIdentity } from "../process/start-time";
import { writeAppInfo } from "./app-info";
import { createMoveToStable, type MoveToStableOptions } from "./channel-move";
import { readInstanceRecord, writeInstanceRecord } from "./instance";
import { prepareStoreGeneration } from "./prepare";
import { buildProgram, type RunningProgram, startProgram } from "./testing";
import { requestStableQuit } from "./transfer-quit";

const ALPHA = { packaged: true, version: "1.2.0-alpha.1", windowsStore: false };
const BETA = { ...ALPHA, version: "1.2.0-beta.1" };

/** The beta app as far as other installations notice it. */
const BETA_APP = `
import { ownIdentity } from "./../process/start-time";
import { startStartupRecords } from "./startup-records";

const steps = [];
const quit = () => {
  for (const step of steps) step();
  clearInterval(running);
};
const running = setInterval(() => {}, 1000);
const records = startStartupRecords({
  build: ${JSON.stringify(BETA)},
  userData: process.argv[2],
  startedAt: Date.now(),
  identity: ownIdentity(),
  quit,
  onQuit: (step) => steps.push(step),
});
await records.complete;
console.log(await records.ready ? "ran" : "did not start");
`;

let folder: string;
let alpha: string;
let beta: string;
const programs: RunningProgram[] = [];
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "mivo-move-"));
  alpha = join(folder, "alpha");
  beta = join(folder, "beta");
});
afterEach(async () => {
  for (const { child } of programs.splice(0)) child.kill("SIGKILL");
  await rm(folder, { recursive: true, force: true });
});

async function startBeta(): Promise<RunningProgram> {
  const program = startProgram(await buildProgram(folder, BETA_APP), beta);
  programs.push(program);
  return program;
}
const betaRuns = () => vi.waitFor(async () => expect(await readdir(beta)).toContain("app-info.json"));

async function runtimeOf(userData: string): Promise<ProcessRunner> {
  const tool = await buildTestRuntime();
  const run = createProcessRunner({ ...process.env, MIVO_RUNTIME_DIR: join(userData, "runtime") });
  return (_, args, options) => run(process.execPath, [tool, ...args], options);
}

async function createMover(options: Partial<MoveToStableOptions> = {}) {
  const told: string[] = [];
  const mover = createMoveToStable({
    build: ALPHA,
    source: alpha,
    stable: beta,
    command: "mivo",
    runStable: await runtimeOf(beta),
    identity: ownIdentity(),
    protocolClientName: () => "Mivo Beta",
    stopOwnRuntime: async () => void told.push("stop"),
    restartOwnRuntime: async () => void told.push("restart"),
    openExternal: async (url) => void told.push(url),
    ...options,
  });
  return { mover, told };
}

describe("moving to the beta app", () => {
  it("ends the running app, takes the data there and opens it again", async () => {
    const run = await runtimeOf(alpha);
    const confirmReset = async () => false;
    await prepareStoreGeneration({ preserveDevServices: false, command: "mivo", run, confirmReset });
    await writeFile(join(alpha, "runtime/notes.txt"), "mine");
    const running = await startBeta();
    await betaRuns();

    const { mover, told } = await createMover();
    expect(await mover.checkMoveToStable()).toBe("ready");
    const moves = [mover.runMoveToStable(), mover.runMoveToStable()];
    expect(await Promise.all(moves)).toEqual(["ready", "ready"]);

    expect(await running.output).toBe("ran\n");
    expect(told).toEqual(["stop", "restart", "mivo-beta://open"]);
    expect(await readFile(join(beta, "runtime/notes.txt"), "utf8")).toBe("mine");
    expect(await readdir(beta)).toEqual(["app-info.json", "runtime"]);
    expect(await readdir(alpha)).toEqual(["runtime"]);
  });

  it("keeps the beta app from starting on data that is just arriving", async () => {
    await writeAppInfo(beta, BETA.version);
    let started: Promise<string> | undefined;
    const { mover, told } = await createMover({
      stopOwnRuntime: async () => {
        started = (await startBeta()).output;
        await started;
        throw new Error("That is enough");
      },
    });
    await expect(mover.runMoveToStable()).rejects.toThrow("That is enough");
    expect(await started).toBe("did not start\n");
    expect(told).toEqual(["restart"]);
    expect(await readdir(beta)).toEqual(["app-info.json"]);
  });

  it("gives up on an app that does not answer", async () => {
    await writeInstanceRecord(beta, process.pid, await ownIdentity().started);
    await expect(requestStableQuit(beta, ownIdentity().isRunning, 300)).rejects.toThrow(
      "Stable app did not acknowledge and stop within 15 seconds",
    );
    expect(await readdir(beta)).toEqual(["instance.json"]);
  });

  it("starts from an alpha build, when the beta app is there and reads the data", async () => {
    const check = async (options: Partial<MoveToStableOptions> = {}) =>
      (await createMover(options)).mover.runMoveToStable();
    expect(await check({ build: BETA })).toBe("not-available");
    expect(await check({ protocolClientName: () => "" })).toBe("not-installed");
    expect(await check()).toBe("open-once");
    await writeAppInfo(beta, BETA.version);
    const info = { version: BETA.version, supportedSchema: SCHEMA_VERSION - 1 };
    await writeFile(join(beta, "app-info.json"), JSON.stringify(info));
    expect(await check()).toBe("newer-format");
  });
});

describe("a running beta app", () => {
  it("leaves a record of itself that outlives only a crash", async () => {
    const { child } = await startBeta();
    await betaRuns();
    await vi.waitFor(async () => expect((await readInstanceRecord(beta))?.started).toBeTruthy());
    const instance = await readInstanceRecord(beta);
    expect(instance?.pid).toBe(child.pid);
    child.kill("SIGKILL");
    await vi.waitFor(() => expect(isPidInUse(child.pid ?? 0)).toBe(false));
    await requestStableQuit(beta, ownIdentity().isRunning);
    expect(await readInstanceRecord(beta)).toEqual(instance);
  });

  it.each([
    ["from before its start", -1_000_000],
    ["from the future", 1_000_000],
  ])("throws a request away that is %s", async (_, offset) => {
    const { child } = await startBeta();
    await betaRuns();
    const file = join(beta, "transfer-quit.json");
    await writeFile(file, JSON.stringify({ nonce: "n", requestedAt: Date.now() + offset }));
    const left = ["app-info.json", "instance.json"];
    await vi.waitFor(async () => expect(await readdir(beta)).toEqual(left));
    expect(child.exitCode).toBe(null);
  });
});
