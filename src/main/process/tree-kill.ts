import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { endWithApp } from "./end-with-app";
import { classifyResourceFailure, errorCode, reportMainError } from "./errors";
import { writeLogLine } from "./log";
import { type GroupRow, type ReadCommand, readCommand, readGroupTable } from "./process-table";
import { isRecordedRunning, processStartTime, type RecordedProcess } from "./start-time";

const POLL_MS = 50;
export const TREE_KILL_GRACE_MS = 5000;
const COMMAND_LIMIT_MS = 5000;

type LogData = Readonly<Record<string, unknown>>;

export interface TreeKillLogger {
  debug(message: string, data: LogData): void;
  warn(message: string, data: LogData): void;
}

export interface TreeKillDeps {
  readonly platform: NodeJS.Platform;
  readonly env: NodeJS.ProcessEnv;
  /** Signals a process or, by its negative id, a whole group. */
  readonly kill: (target: number, signal: NodeJS.Signals | 0) => void;
  /** Runs a program and gives its exit code. Fails when the program could not be started. */
  readonly run: (argv: readonly [string, ...string[]]) => Promise<number>;
  readonly sleep: (ms: number) => Promise<unknown>;
  readonly listProcesses: () => Promise<readonly GroupRow[]>;
  /** Tells a process from a later one with the same id. */
  readonly startTime?: (pid: number) => Promise<string | undefined>;
}

interface TreeKillOptions {
  readonly logger?: TreeKillLogger;
  /** How long processes may take to end by themselves. Read afresh for each wait. */
  readonly graceMs?: number;
  /** The root itself is known to have ended: whoever carries its id now is a stranger. */
  readonly rootEnded?: boolean;
}

interface Target {
  /** A process id, or the negative id of a group. */
  readonly target: number;
  readonly startTimeMs?: string | undefined;
}

interface TreeKillResult {
  /** Whether the whole tree is known to have ended. */
  readonly terminated: boolean;
  /** Why the process table could not be read. */
  readonly cause?: unknown;
  readonly code?: string;
  readonly targets?: readonly Target[];
}

function writeTreeKillLine(level: "debug" | "warn", message: string, data: LogData): void {
  writeLogLine(`tree kill ${level}: ${message} ${JSON.stringify(data, errorAsText)}`);
}

const errorAsText = (_: string, value: unknown) => (value instanceof Error ? String(value) : value);

export const treeKillLogger: TreeKillLogger = {
  debug: (message, data) => writeTreeKillLine("debug", message, data),
  warn(message, data) {
    writeTreeKillLine("warn", message, data);
    const cause = data.cause ?? data;
    if (classifyResourceFailure(cause)) return;
    reportMainError(new Error("process_termination_failed", { cause }), { site: "main.process.terminate" });
  },
};

export function treeKillDeps(
  platform: NodeJS.Platform = process.platform,
  timeoutMs: number = COMMAND_LIMIT_MS,
): TreeKillDeps {
  return {
    platform,
    env: process.env,
    kill: (target, signal) => void process.kill(target, signal),
    run: ([command, ...args]) => exitCodeOf(readCommand(command, args, { timeoutMs })),
    sleep: (ms) => sleep(ms, undefined, { ref: false }),
    listProcesses: () => readGroupTable(readCommand, timeoutMs),
    startTime: (pid) => processStartTime(pid),
  };
}

async function exitCodeOf(running: Promise<unknown>): Promise<number> {
  try {
    await running;
    return 0;
  } catch (error) {
    if (errorCode(error) !== "unknown") throw error;
    const code = error instanceof Error && "code" in error ? error.code : undefined;
    return typeof code === "number" ? code : 1;
  }
}

/** Stops a process and everything that it started: politely first, after the grace by force. */
export function killProcessTree(
  pid: number,
  options: TreeKillOptions = {},
  deps: TreeKillDeps = treeKillDeps(),
): Promise<TreeKillResult> {
  return deps.platform === "win32" ? killOnWindows(pid, options, deps) : killOnPosix(pid, options, deps);
}

async function killOnWindows(
  pid: number,
  { logger = treeKillLogger }: TreeKillOptions,
  deps: TreeKillDeps,
): Promise<TreeKillResult> {
  const system = deps.env.SystemRoot;
  const command = system ? join(system, "System32", "taskkill.exe") : "taskkill";
  const exitCode = await deps.run([command, "/PID", String(pid), "/T", "/F"]);
  if (exitCode === 0) return { terminated: true };
  const terminated = exitCode === 128 || (exitCode === 255 && !isAlive(deps, pid));
  logger[terminated ? "debug" : "warn"]("taskkill failed", { pid, command, exit_code: exitCode });
  return { terminated };
}

async function killOnPosix(
  pid: number,
  options: TreeKillOptions,
  deps: TreeKillDeps,
): Promise<TreeKillResult> {
  const { logger = treeKillLogger } = options;
  const table = await readTable(deps);
  if (table.failure)
    logger.warn("process table unavailable, signalling the process group only", { pid, ...table.failure });
  const holdsRoot = table.rows.some((row) => row.pid === pid);
  // No process gets the id of a group that still has members: nothing of ours is left.
  if (options.rootEnded && holdsRoot) return { terminated: false, targets: [] };

  const { groups, pids } = treeKillTargets(pid, table.rows);
  const targets = await Promise.all(
    [...groups.map((group) => -group), ...pids].map(async (target) =>
      deps.startTime ? { target, startTimeMs: await deps.startTime(Math.abs(target)) } : { target },
    ),
  );
  let survivors: readonly Target[] = targets.filter(({ target }) => takes(deps, target, "SIGTERM"));
  if (table.failure && survivors.length === 0 && !options.rootEnded && takes(deps, pid, "SIGTERM"))
    survivors = [{ target: pid, startTimeMs: targets[0]?.startTimeMs }];

  // The app may end before the grace does, and then nobody would be left to use force.
  const graceIsOver = endWithApp(() => {
    for (const { target } of survivors) forced(deps, target);
  });
  survivors = await survivorsAfter(options.graceMs, survivors, deps, (left) => {
    survivors = left;
  });
  graceIsOver();
  const reused = await Promise.all(survivors.map((survivor) => isReused(survivor, deps)));
  survivors = survivors.filter(({ target }, index) => !reused[index] && forced(deps, target));
  survivors = await survivorsAfter(options.graceMs, survivors, deps);
  const terminated = holdsRoot && survivors.length === 0 && !reused.includes(true);
  return { terminated, ...table.failure, targets };
}

async function readTable(deps: TreeKillDeps): Promise<{
  readonly rows: readonly GroupRow[];
  readonly failure?: { readonly cause: unknown; readonly code: string };
}> {
  try {
    return { rows: await deps.listProcesses() };
  } catch (cause) {
    return { rows: [], failure: { cause, code: errorCode(cause) } };
  }
}

/** Whom to signal so that a process and all its descendants hear it, each of them once. */
export function treeKillTargets(
  root: number,
  table: readonly GroupRow[],
): { readonly groups: readonly number[]; readonly pids: readonly number[] } {
  const childrenOf = new Map<number, number[]>();
  for (const { pid, ppid } of table) childrenOf.set(ppid, [...(childrenOf.get(ppid) ?? []), pid]);
  // A set keeps the order in which members came and also visits those that come while it is read.
  const family = new Set([root]);
  for (const pid of family) for (const child of childrenOf.get(pid) ?? []) family.add(child);

  const groupOf = new Map(table.map((row) => [row.pid, row.pgid]));
  const rootGroup = groupOf.get(root) ?? root;
  const descendants = [...family].slice(1);
  const groups = new Set<number>();
  if (rootGroup === root) groups.add(root);
  for (const pid of descendants) {
    const group = groupOf.get(pid);
    if (group !== undefined && family.has(group)) groups.add(group);
  }
  const pids = [...family].filter((pid) => !groups.has(groupOf.get(pid) ?? pid));
  return { groups: [...groups], pids };
}

/** Whether there is such a process or group to take the signal. */
function takes(deps: TreeKillDeps, target: number, signal: NodeJS.Signals | 0): boolean {
  try {
    deps.kill(target, signal);
    return true;
  } catch (error) {
    if (errorCode(error) === "ESRCH") return false;
    throw error;
  }
}

/** A refusal means that the process exists. */
function isAlive(deps: TreeKillDeps, target: number): boolean {
  try {
    return takes(deps, target, 0);
  } catch {
    return true;
  }
}

/** Whether a target is still to be watched after it was ended by force. */
function forced(deps: TreeKillDeps, target: number): boolean {
  try {
    return takes(deps, target, "SIGKILL");
  } catch {
    return true;
  }
}

async function isReused({ target, startTimeMs }: Target, deps: TreeKillDeps): Promise<boolean> {
  if (startTimeMs === undefined) return false;
  const current = await deps.startTime?.(Math.abs(target));
  return current !== undefined && current !== startTimeMs;
}

/** Who is left once all have ended or the grace is over. `onLook` hears it all along: the id of one that ended is soon another's. */
async function survivorsAfter(
  graceMs: number = TREE_KILL_GRACE_MS,
  targets: readonly Target[],
  deps: TreeKillDeps,
  onLook: (left: readonly Target[]) => void = () => {},
): Promise<readonly Target[]> {
  let left = targets;
  for (let waited = 0; waited < graceMs && left.length > 0; waited += POLL_MS) {
    await deps.sleep(POLL_MS);
    left = left.filter(({ target }) => isAlive(deps, target));
    onLook(left);
  }
  return left;
}

/** Stops a recorded daemon with its tree, unless its id belongs to a later process by now. */
export async function killRuntimeProcess(
  recorded: RecordedProcess,
  deadline: number,
  platform: NodeJS.Platform = process.platform,
  read: ReadCommand = readCommand,
): Promise<void> {
  const { pid } = recorded;
  const remaining = () => Math.max(0, Math.min(TREE_KILL_GRACE_MS, deadline - Date.now()));
  const limit = Math.max(1, remaining());
  try {
    if (!(await isRecordedRunning(recorded, platform, read, limit))) return;
  } catch (error) {
    reportMainError(error, { site: "main.process.table" });
    return;
  }
  const options: TreeKillOptions = {
    get graceMs() {
      return remaining();
    },
  };
  await killProcessTree(pid, options, treeKillDeps(platform, limit)).catch((cause: unknown) =>
    treeKillLogger.warn("process tree termination failed", { pid, cause }),
  );
}
