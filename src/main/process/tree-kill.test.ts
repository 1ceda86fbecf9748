/*
 * Checks that a process tree is ended whole and that strangers are left alone. Real shells with
 * children, which need `bash` and `setsid`, show that the signals work; the choice of targets is
 * checked on a plain table; reused ids, a missing process table and the exit codes of Windows are
 * played by fakes that record what is sent. Real processes go into `started`, which is emptied
 * after each test.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { afterEach, describe, expect, it, vi } from "vitest";
import { isPidInUse, processStartTime } from "./start-time";
import {
  killProcessTree,
  killRuntimeProcess,
  type TreeKillDeps,
  treeKillDeps,
  treeKillTargets,
} from "./tree-kill";

const logger = { debug: vi.fn(), warn: vi.fn() };
const started: ChildProcess[] = [];

afterEach(() => {
  for (const child of started.splice(0)) if (child.exitCode === null) child.kill("SIGKILL");
});

/** A shell that leads a group and starts a child in it and one in a group of its own, and prints all their ids. */
async function startTree(trap = ""): Promise<readonly [number, number, number]> {
  // `detached` makes the outer shell lead its own group, and `setsid` gives the inner one another.
  // The inner shell prints the line, so its group exists by the time the line arrives, and `exec`
  // lets the sleep keep the id that `$$` gave.
  const script = `${trap} sleep 60 & a=$! setsid bash -c 'echo $PPID $a $$; exec sleep 60' & wait; wait`;
  const child = spawn("bash", ["-c", script], { detached: true, stdio: ["ignore", "pipe", "ignore"] });
  started.push(child);
  const [line] = await once(child.stdout, "data");
  return String(line).trim().split(" ").map(Number) as [number, number, number];
}

describe("a real tree of processes", () => {
  it("ends whole, a child in another group included", async () => {
    const pids = await startTree();
    expect(new Set(pids).size).toBe(3);
    const result = await killProcessTree(pids[0], { logger });
    expect(result.terminated).toBe(true);
    expect(pids.map(isPidInUse)).toEqual([false, false, false]);
  });

  it("is ended by force when it ignores the request", async () => {
    const [root] = await startTree("trap '' TERM;");
    // The children inherit that TERM is ignored. The getter hands out 100 ms for the wait after
    // SIGTERM and 4000 ms for the one after SIGKILL, so it must be read exactly once for each
    // wait.
    const graces = [100, 4000];
    const options = {
      logger,
      get graceMs() {
        return graces.shift() ?? 0;
      },
    };
    expect((await killProcessTree(root, options)).terminated).toBe(true);
    expect(isPidInUse(root)).toBe(false);
  });
});

describe("a recorded daemon", () => {
  it("ends, unless its id belongs to a later process", async () => {
    const [root] = await startTree();
    const soon = () => Date.now() + 5000;
    // The shell began about a minute after this recorded start, far beyond the one second allowed,
    // so it counts as a stranger.
    await killRuntimeProcess({ pid: root, started_at: new Date(Date.now() - 60_000).toISOString() }, soon());
    expect(isPidInUse(root)).toBe(true);
    await killRuntimeProcess({ pid: root, started_at: new Date().toISOString() }, soon());
    expect(isPidInUse(root)).toBe(false);
  });
});

it("signals each member of a tree once, by its group where the group is the tree's own", () => {
  const table = [
    { pid: 10, ppid: 1, pgid: 5 },
    { pid: 11, ppid: 10, pgid: 5 },
    { pid: 12, ppid: 11, pgid: 12 },
    { pid: 13, ppid: 12, pgid: 12 },
    { pid: 20, ppid: 1, pgid: 5 },
  ];
  // Group 5 is led from outside the tree and also holds 20, so 10 and 11 are signalled singly; 12
  // leads its own group, and signalling that reaches 13 too.
  expect(treeKillTargets(10, table)).toEqual({ groups: [12], pids: [10, 11] });
  expect(treeKillTargets(99, table)).toEqual({ groups: [99], pids: [] });
});

describe("what cannot be had on demand", () => {
  const gone = () => Object.assign(new Error("no such process"), { code: "ESRCH" });

  /** A process 7 in a group of its own that lives through everything, as far as its changes say. */
  function fakes(changes: Partial<TreeKillDeps>) {
    const sent: (readonly [number, string | number])[] = [];
    const deps: TreeKillDeps = {
      ...treeKillDeps("linux"),
      listProcesses: async () => [{ pid: 7, ppid: 1, pgid: 7 }],
      startTime: async () => "then",
      sleep: async () => {},
      ...changes,
      kill(target, signal) {
        // Recorded before the fake can throw, so signals that found nobody are listed too; probes
        // with 0 are left out.
        if (signal !== 0) sent.push([target, signal]);
        changes.kill?.(target, signal);
      },
    };
    return { deps, sent };
  }

  it("never forces a process that got the id of an ended one", async () => {
    // The first reading is taken before SIGTERM, the second after the grace; their difference
    // holds back SIGKILL.
    const readings = ["then", "later"];
    const { deps, sent } = fakes({ startTime: async () => readings.shift() });
    expect((await killProcessTree(7, { logger }, deps)).terminated).toBe(false);
    expect(sent).toEqual([[-7, "SIGTERM"]]);
  });

  it("signals nobody when the root has ended and its id is in use", async () => {
    const { deps, sent } = fakes({});
    await killProcessTree(7, { logger, rootEnded: true }, deps);
    expect(sent).toEqual([]);
  });

  it("falls back to the process itself without a table and without a group", async () => {
    let isAlive = true;
    const { deps, sent } = fakes({
      listProcesses: () => Promise.reject(new Error("no ps")),
      kill(target, signal) {
        if (target < 0 || !isAlive) throw gone();
        if (signal === "SIGTERM") isAlive = false;
      },
    });
    // The process does end, but without a table its descendants are unknown, so the tree is not
    // reported as ended.
    expect(await killProcessTree(7, { logger }, deps)).toMatchObject({ terminated: false, code: "unknown" });
    expect(sent).toEqual([
      [-7, "SIGTERM"],
      [7, "SIGTERM"],
    ]);
  });

  // Code 128 counts as ended without a probe, 255 only when the probe finds nobody, and 1 not even
  // then.
  it.each([
    [0, true, true],
    [128, true, true],
    [255, false, true],
    [255, true, false],
    [1, false, false],
  ])("reads taskkill's exit code %i (still there: %s)", async (code, isThere, terminated) => {
    const run = vi.fn(async () => code);
    const kill = () => {
      if (!isThere) throw gone();
    };
    const { deps } = fakes({ platform: "win32", env: {}, run, kill });
    expect(await killProcessTree(7, { logger }, deps)).toEqual({ terminated });
    expect(run).toHaveBeenCalledWith(["taskkill", "/PID", "7", "/T", "/F"]);
  });
});

it("gives a process the same start time at each reading, and another process another", async () => {
  const child = spawn("sleep", ["60"]);
  started.push(child);
  const [own, again, other] = await Promise.all(
    [process.pid, process.pid, child.pid ?? 0].map((pid) => processStartTime(pid)),
  );
  // The form used on Linux: the 36 characters of the boot id, a colon and the clock ticks.
  expect(own).toMatch(/^[0-9a-f-]{36}:\d+$/);
  expect(again).toBe(own);
  expect(other).not.toBe(own);
});
