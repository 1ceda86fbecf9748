import { readFile } from "node:fs/promises";
import { errorCode, isMissingFileError, reportMainError } from "./errors";
import { powershellArguments, type ReadCommand, readCommand, readProcessTable } from "./process-table";

// A process id is given to a new process once the old one has ended. The time at which a process began, as
// precisely as its system knows it, tells the two apart.

const READ_LIMIT_MS = 3000;
/** A process is recorded a moment after it began. */
const RECORD_DELAY_MS = 1000;
const SITE = "main.process.start-time";

/** Whose start time is read; only reports tell it. */
type PidRole = "desktop" | "recorded_desktop" | "other";

interface StartTimeDeps {
  readonly platform: NodeJS.Platform;
  readonly read: ReadCommand;
  readonly readText: (file: string) => Promise<string>;
}

const DEFAULT_DEPS: StartTimeDeps = {
  platform: process.platform,
  read: readCommand,
  readText: (file) => readFile(file, "utf8"),
};

/** A text that stays the same for as long as the process lives; nothing when there is none or it is unreadable. */
export async function processStartTime(
  pid: number,
  deps: StartTimeDeps = DEFAULT_DEPS,
  role: PidRole = "other",
): Promise<string | undefined> {
  if (!Number.isInteger(pid) || pid <= 0) return undefined;
  try {
    return (await readToken(pid, deps)) || undefined;
  } catch (error) {
    if (!isNoSuchProcess(error)) reportReadFailure(error, role);
    return undefined;
  }
}

function readToken(pid: number, { platform, read, readText }: StartTimeDeps): Promise<string> {
  switch (platform) {
    case "win32":
      return windowsToken(pid, read);
    case "linux":
      return linuxToken(pid, readText);
    default:
      return posixToken(pid, read);
  }
}

/** The creation time in units of 100 ns since 1601. The table tells it in microseconds, so it ends in 0. */
async function windowsToken(pid: number, read: ReadCommand): Promise<string> {
  const query = `$p = Get-CimInstance Win32_Process -Filter 'ProcessId=${pid}'; if ($p.CreationDate) { $t = $p.CreationDate.ToFileTimeUtc(); $t - $t % 10 }`;
  return (await read("powershell", powershellArguments(query), { timeoutMs: READ_LIMIT_MS })).trim();
}

/** Clock ticks since the system started, which only mean something together with that start. */
async function linuxToken(pid: number, readText: StartTimeDeps["readText"]): Promise<string> {
  const [boot, stat] = await Promise.all([
    readText("/proc/sys/kernel/random/boot_id"),
    readText(`/proc/${pid}/stat`),
  ]);
  // The second field is the program's name in brackets and may hold anything; the third follows the last one.
  const ticks = stat.slice(stat.lastIndexOf(")") + 2).split(" ")[19];
  if (ticks === undefined || !/^\d+$/.test(ticks)) throw new Error("Unreadable process status");
  return `${boot.trim()}:${ticks}`;
}

async function posixToken(pid: number, read: ReadCommand): Promise<string> {
  const env = { ...process.env, LC_ALL: "C", TZ: "UTC" };
  const started = await read("ps", ["-o", "lstart=", "-p", String(pid)], { timeoutMs: READ_LIMIT_MS, env });
  return started.trim().slice(0, 128);
}

/** `ps` exits with 1 for an id that no process has. */
const isNoSuchProcess = (error: unknown): boolean =>
  isMissingFileError(error) ||
  errorCode(error) === "ESRCH" ||
  (error instanceof Error && "code" in error && error.code === 1 && !wasKilled(error));

const wasKilled = (error: unknown): boolean =>
  error instanceof Error && "killed" in error && error.killed === true;

function reportReadFailure(cause: unknown, role: PidRole): void {
  if (wasKilled(cause)) {
    const error = new Error("Native process start-time read timed out");
    const processStartTime = { pid_role: role };
    reportMainError(error, { site: SITE, failure: { kind: "timeout" }, processStartTime });
  } else {
    const error = new Error("Native process start-time read failed", { cause });
    reportMainError(error, { site: SITE, failure: { kind: "transport" } });
  }
}

/** Whether any process has this id now. */
export function isPidInUse(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    const code = errorCode(error);
    if (code === "ESRCH") return false;
    // Another person's process.
    if (code === "EPERM") return true;
    throw error;
  }
}

type TokenReader = (pid: number) => Promise<string | undefined>;

const readRecorded: TokenReader = (pid) => processStartTime(pid, DEFAULT_DEPS, "recorded_desktop");

/** Whether the process that was recorded still runs. Only a different start time proves that it does not. */
export async function isProcessRunning(
  pid: number,
  recordedStart: string | undefined,
  read: TokenReader = readRecorded,
): Promise<boolean> {
  if (!isPidInUse(pid)) return false;
  if (recordedStart === undefined) return true;
  const current = await read(pid);
  return current === undefined || current === recordedStart;
}

/** A daemon as it was recorded by the program that started it. */
export interface RecordedProcess {
  readonly pid: number;
  /** ISO date and time. */
  readonly started_at: string;
}

/** Whether a recorded daemon still runs. Whoever has its id now and began later is a stranger. */
export async function isRecordedRunning(
  { pid, started_at }: RecordedProcess,
  platform: NodeJS.Platform = process.platform,
  read: ReadCommand = readCommand,
  timeoutMs: number = READ_LIMIT_MS,
): Promise<boolean> {
  if (!isPidInUse(pid)) return false;
  const row = (await readProcessTable(platform, read, timeoutMs)).find((row) => row.pid === pid);
  return row !== undefined && row.created <= Date.parse(started_at) + RECORD_DELAY_MS;
}

let own: Promise<string | undefined> | undefined;

/** The start time of this process. */
export function ownStartTime(): Promise<string | undefined> {
  own ??= processStartTime(process.pid, DEFAULT_DEPS, "desktop");
  return own;
}

/** What another instance needs to tell whether this one still runs. */
export const ownIdentity = () => ({ isRunning: isProcessRunning, started: ownStartTime() });
