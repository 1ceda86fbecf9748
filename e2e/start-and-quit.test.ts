import { execFile } from "node:child_process";
import { chmod, mkdir, mkdtemp, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { afterAll, beforeAll, expect, it } from "vitest";
import { ConnectionSchema } from "../packages/shared/src/bridge/contract";
import { type RunningMivo, startMivo } from "./mivo";

const root = join(import.meta.dirname, "..");
const host = join(root, "dist/desktop-host/desktop-host.js");

let folder = "";
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "mivo-start-"));
});
afterAll(() => rm(folder, { recursive: true, force: true }));

/** Runs a start that is expected to end by itself. */
const runToEnd = (data: string, ...appArguments: string[]) =>
  new Promise<{ readonly code: unknown; readonly errors: string }>((resolve) => {
    const args = [host, "--headless", "--data", join(folder, data), root, ...appArguments];
    execFile(process.execPath, args, (error, _output, errors) => resolve({ code: error?.code ?? 0, errors }));
  });

const connect = async (mivo: RunningMivo) =>
  ConnectionSchema.parse(await mivo.page.evaluate(() => window.mivo?.connection())).url;

/** The command lines of all programs that work in a folder. */
const programsIn = async (data: string) => {
  // On a busy machine they are long.
  const { stdout } = await promisify(execFile)("ps", ["-A", "-ww", "-o", "args="], { maxBuffer: 1 << 26 });
  return stdout.split("\n").filter((line) => line.includes(data));
};

it("tells a start from the sources which services it must be given", async () => {
  const { code, errors } = await runToEnd("unnamed", "--platform-url=http://127.0.0.1:9");
  expect(code).toBe(1);
  expect(errors).toMatch(/^Mivo: an unpackaged build starts only with .*--relay-url=<url> is missing\.$/m);
});

it("keeps one instance, opens where it was left and quits with everything it started", async () => {
  const data = join(folder, "kept");
  const mivo = await startMivo({ data });
  await mivo.desktop.until(({ windows }) => windows[0]?.maximized === true);
  const url = await connect(mivo);
  expect(url).toMatch(/^http:\/\/127\.0\.0\.1:\d+$/);

  await mivo.page.evaluate(() => {
    window.mivo?.onAccountEvent((event) => {
      document.title = JSON.stringify(event);
    });
  });
  expect((await runToEnd("kept", "mivo://return?to=signin")).code).toBe(0);
  await expect.poll(() => mivo.page.title()).toBe('{"event":"returned","to":"signin"}');

  await mivo.desktop.send("window", { do: "unmaximize" });
  await mivo.desktop.send("press-tray", { path: ["Quit Mivo"] });
  expect(await mivo.exited).toBe(0);
  await expect(fetch(`${url}/health`)).rejects.toThrow();
  await expect.poll(() => programsIn(data)).toEqual([]);
  await mivo.stop();

  const again = await startMivo({ data });
  const { windows } = await again.desktop.until(({ windows }) => windows[0]?.visible === true);
  expect(windows[0]).toMatchObject({ maximized: false, title: "Mivo (dev)" });
  await again.stop();
});

it("quits in time although the Runtime hangs, and leaves nothing of it behind", async () => {
  const app = join(folder, "app");
  const pids = join(app, "pids");
  await mkdir(join(app, "vendor/mivo"), { recursive: true });
  for (const name of ["dist", "resources", "package.json"]) await symlink(join(root, name), join(app, name));
  const tool = join(app, "vendor/mivo/mivo");
  await writeFile(
    tool,
    `#!/bin/sh
case "$1" in __store-*) exec "${root}/vendor/mivo/mivo" "$@";; esac
echo $$ >> "${pids}"
trap "" TERM INT HUP
while :; do sleep 0.2; done
`,
  );
  await chmod(tool, 0o755);

  const mivo = await startMivo({ data: join(folder, "hanging"), appPath: app });
  await expect.poll(() => readFile(pids, "utf8").catch(() => "")).toMatch(/\d/);
  const began = Date.now();
  await mivo.desktop.send("quit");
  expect(await mivo.exited).toBe(0);
  // Ten seconds at most are for the Runtime, which never ends by itself; the rest is for a busy machine.
  expect(Date.now() - began).toBeLessThan(60_000);
  const isRunning = (pid: string) => {
    try {
      return process.kill(Number(pid), 0);
    } catch {
      return false;
    }
  };
  const left = async () => (await readFile(pids, "utf8")).trim().split("\n").filter(isRunning);
  // What Mivo ended at its very last is there until the system has noticed.
  await expect.poll(left).toEqual([]);
  await mivo.stop();
});
