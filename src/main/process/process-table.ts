import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { z } from "zod";

/** Runs one of the system's own programs and gives what it printed. Fails unless it ends well. */
export type ReadCommand = (
  command: string,
  args: readonly string[],
  options: { readonly timeoutMs?: number; readonly env?: NodeJS.ProcessEnv },
) => Promise<string>;

const MAX_TABLE_BYTES = 64 * 1024 * 1024;
const execute = promisify(execFile);

export const readCommand: ReadCommand = async (command, args, { timeoutMs, env }) => {
  const options = { windowsHide: true, maxBuffer: MAX_TABLE_BYTES, timeout: timeoutMs, env };
  return (await execute(command, args, options)).stdout;
};

/** A process with the group that it belongs to. */
export interface GroupRow {
  readonly pid: number;
  readonly ppid: number;
  readonly pgid: number;
}

/** A process with the time at which it began, in milliseconds since the epoch. */
interface CreationRow {
  readonly pid: number;
  readonly ppid: number;
  readonly created: number;
}

const DECIMAL = /^\d+$/;

function rowsOfThree(text: string): (readonly [string, string, string])[] {
  const rows = text.split(/\r?\n/).map((line) => line.trim().split(/\s+/));
  return rows.filter((row): row is [string, string, string] => row.length === 3);
}

export function parseGroupTable(text: string): readonly GroupRow[] {
  return rowsOfThree(text)
    .filter((row) => row.every((field) => DECIMAL.test(field)))
    .map(([pid, ppid, pgid]) => ({ pid: Number(pid), ppid: Number(ppid), pgid: Number(pgid) }))
    .filter(({ pid }) => pid > 0);
}

/** Milliseconds of an elapsed time written [[DD-]HH:]MM:SS. */
export function elapsedMs(text: string): number | undefined {
  const match = /^(?:(?:(\d+)-)?(\d+):)?(\d+):(\d+)$/.exec(text);
  if (!match) return undefined;
  const [days = 0, hours = 0, minutes = 0, seconds = 0] = match.slice(1).map((part) => Number(part ?? 0));
  return (((days * 24 + hours) * 60 + minutes) * 60 + seconds) * 1000;
}

export function parseCreationTable(text: string, now: number): readonly CreationRow[] {
  return rowsOfThree(text).flatMap(([pid, ppid, elapsed]) => {
    const age = elapsedMs(elapsed);
    if (age === undefined || !DECIMAL.test(pid) || !DECIMAL.test(ppid)) return [];
    return [{ pid: Number(pid), ppid: Number(ppid), created: now - age }];
  });
}

const Id = z.int().min(0);
const WindowsRow = z.object({ ProcessId: Id, ParentProcessId: Id, Created: z.number().nullable() });
const WindowsTable = z.union([z.array(WindowsRow), WindowsRow.transform((row) => [row])]);

export function parseWindowsTable(text: string): readonly CreationRow[] {
  return WindowsTable.parse(JSON.parse(text)).flatMap(({ ProcessId, ParentProcessId, Created }) =>
    Created === null ? [] : [{ pid: ProcessId, ppid: ParentProcessId, created: Created }],
  );
}

const WINDOWS_QUERY =
  "Get-CimInstance Win32_Process | Select-Object ProcessId,ParentProcessId,@{n='Created';e={if ($_.CreationDate) { [DateTimeOffset]::new($_.CreationDate.ToUniversalTime()).ToUnixTimeMilliseconds() }}} | ConvertTo-Json -Compress";

export const powershellArguments = (script: string): readonly string[] => [
  "-NoProfile",
  "-NonInteractive",
  "-Command",
  script,
];

export async function readGroupTable(read: ReadCommand, timeoutMs: number): Promise<readonly GroupRow[]> {
  const columns = ["-A", "-o", "pid=", "-o", "ppid=", "-o", "pgid="];
  return parseGroupTable(await read("ps", columns, { timeoutMs }));
}

/** All processes with their beginnings. */
export async function readProcessTable(
  platform: NodeJS.Platform,
  read: ReadCommand,
  timeoutMs: number,
): Promise<readonly CreationRow[]> {
  if (platform === "win32")
    return parseWindowsTable(await read("powershell", powershellArguments(WINDOWS_QUERY), { timeoutMs }));
  const columns = ["-A", "-o", "pid=", "-o", "ppid=", "-o", "etime="];
  // The time before: nobody may seem to have begun later because a busy system took long to answer.
  const now = Date.now();
  return parseCreationTable(await read("ps", columns, { timeoutMs }), now);
}
