import { existsSync } from "node:fs";
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import Database from "better-sqlite3";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { buildTestRuntime, startTestRuntime } from "../../../platform/runtime/src/daemon/testing";
import type { HostApp, MessageOptions } from "../host";
import { createProcessRunner, type ProcessRunner } from "../process/runner";
import { isPidInUse } from "../process/start-time";
import { prepareStoreGeneration, startDesktopStorage } from "./prepare";

let root: string;
let store: string;
let commands: string[];
let run: ProcessRunner;
const confirmReset = vi.fn(async (_: string) => true);

beforeEach(async () => {
  confirmReset.mockClear();
  root = await mkdtemp(join(tmpdir(), "mivo-store-"));
  store = join(root, "runtime/store.db");
  commands = [];
  const tool = await buildTestRuntime();
  const node = createProcessRunner({ ...process.env, MIVO_RUNTIME_DIR: dirname(store) });
  run = (_, args, options) => {
    commands.push(args[0] === "daemon" ? args.join(" ") : `${args[0]}`);
    return node(process.execPath, [tool, ...args], options);
  };
});
afterEach(() => rm(root, { recursive: true, force: true, maxRetries: 10 }));

const prepare = () =>
  prepareStoreGeneration({ preserveDevServices: true, command: "mivo", run, confirmReset });

describe("the Runtime's store", () => {
  it("is made on the first start and left alone on the next", async () => {
    expect(await prepare()).toBe(true);
    expect(commands).toEqual(["__store-plan", "__store-plan", "__store-reset", "__store-plan"]);
    expect(await readdir(root)).toEqual(["runtime"]);
    commands = [];
    expect(await prepare()).toBe(true);
    expect(commands).toEqual(["__store-plan"]);
    expect(confirmReset).not.toHaveBeenCalled();
  });

  it("is made anew only when the person agrees", async () => {
    await mkdir(dirname(store), { recursive: true });
    await writeFile(store, "no database");
    confirmReset.mockResolvedValueOnce(false);
    expect(await prepare()).toBe(false);
    expect(await readFile(store, "utf8")).toBe("no database");
    expect(await prepare()).toBe(true);
    expect(confirmReset.mock.calls).toEqual([["replace"], ["replace"]]);
    expect(existsSync(join(root, "transfer.lock"))).toBe(false);
  });

  it("is taken from the app's own Runtime first, and from no other process", async () => {
    const runtime = await startTestRuntime({ directory: dirname(store) });
    const recordFile = join(dirname(store), "run/daemon.json");
    const record = await readFile(recordFile, "utf8");
    await writeFile(join(dirname(store), "store.reset"), "");

    await writeFile(recordFile, record.replace(String(runtime.pid), String(process.ppid)));
    run = (
      (real) => async (command, args, options) =>
        args[1] === "status"
          ? { status: "exited", code: 0, stdout: record, stderr: "" }
          : real(command, args, options)
    )(run);
    await expect(prepare()).rejects.toThrow("Cannot verify ownership of the app Runtime");
    expect(isPidInUse(runtime.pid)).toBe(true);

    await writeFile(recordFile, record);
    expect(await prepare()).toBe(true);
    expect(commands).toContain("daemon stop");
    // It lets go of the store a moment before it has ended.
    await vi.waitFor(() => expect(isPidInUse(runtime.pid)).toBe(false));
  });

  it("is ready though a Runtime that crashed left its record, and its id is a stranger's now", async () => {
    expect(await prepare()).toBe(true);
    await mkdir(join(dirname(store), "run"), { recursive: true });
    const left = { pid: process.pid, started_at: new Date(0).toISOString() };
    await writeFile(join(dirname(store), "run/daemon.json"), JSON.stringify(left));
    await writeFile(join(dirname(store), "store.reset"), "");
    expect(await prepare()).toBe(true);
  });

  it("names what went wrong with its tool", async () => {
    run = async () => ({ status: "failed", message: "timed out" });
    await expect(prepare()).rejects.toThrow("App store preparation command failed (failed)");
    run = async () => ({ status: "exited", code: 3, stdout: "", stderr: "" });
    await expect(prepare()).rejects.toThrow("App store preparation command failed (exit 3)");
  });
});

describe("the start", () => {
  /** Starts as far as the store, with a person who presses these buttons. */
  async function start(presses: readonly number[], isQuitting = false) {
    const appPath = join(root, "app");
    const launcher = join(appPath, "vendor/mivo/mivo");
    await mkdir(dirname(launcher), { recursive: true });
    const script = `#!/bin/sh\nexec "${process.execPath}" "${await buildTestRuntime()}" "$@"\n`;
    await writeFile(launcher, script, { mode: 0o755 });

    const exits: unknown[] = [];
    const questions: MessageOptions[] = [];
    const build = { packaged: false, version: "1.2.0", windowsStore: false };
    const goesOn = await startDesktopStorage({
      app: {
        on: () => () => {},
        quit: () => void exits.push("quit"),
        exit: (code: number) => void exits.push(code),
        whenReady: async () => {},
        preferredLanguages: () => ["pt-PT", "en"],
      } as unknown as HostApp,
      dialogs: {
        async showMessage(_, options) {
          questions.push(options);
          return { button: presses[questions.length - 1] ?? 0 };
        },
      },
      build,
      location: { home: root, userData: root, packaged: false, env: process.env, relay: undefined },
      locator: { ...build, platform: "linux", resourcesPath: appPath, appPath },
      run: createProcessRunner({ ...process.env, MIVO_RUNTIME_DIR: dirname(store) }),
      primary: true,
      isQuitting: () => isQuitting,
      startedAt: Date.now(),
    });
    return { goesOn, exits, questions };
  }

  it("asks in the person's language, and ends when the person says no", async () => {
    await mkdir(dirname(store), { recursive: true });
    await writeFile(store, "no database");
    const { questions, ...refused } = await start([0]);
    expect(refused).toEqual({ goesOn: false, exits: [0] });
    expect(questions).toMatchObject([
      { title: "Substituir o banco de dados local danificado do Mivo?", defaultButton: 0, cancelButton: 0 },
    ]);
    expect(await start([1])).toMatchObject({ goesOn: true, exits: [] });
    const files = ["app", "app-info.json", "instance.json", "runtime"];
    await vi.waitFor(async () => expect(await readdir(root)).toEqual(files));
  });

  it("says what keeps it from the store, tries again if the person wants, and does nothing while quitting", async () => {
    expect(await start([1], true)).toEqual({ goesOn: false, exits: [], questions: [] });
    await prepare();
    const database = new Database(store);
    database.pragma("user_version = 999999");
    database.close();
    const written = vi.spyOn(process.stderr, "write").mockReturnValue(true);
    const { questions, ...ended } = await start([1, 0]);
    expect(ended).toEqual({ goesOn: false, exits: [1] });
    const message = expect.stringMatching(/^Uma versão mais nova do Mivo usou seus dados locais/);
    expect(questions).toMatchObject([{ message }, { message }]);
    const line = expect.stringMatching(/^Mivo could not initialize app storage: Error: .+\n$/);
    expect(written.mock.calls).toEqual([[line], [line]]);
    written.mockRestore();
  });
});
