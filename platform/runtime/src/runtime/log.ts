import { appendFileSync, renameSync, statSync } from "node:fs";
import { join } from "node:path";

export type LogLevel = "info" | "warn" | "error";
export type Log = (level: LogLevel, message: string, fields?: Readonly<Record<string, unknown>>) => void;

const MAX_LOG_BYTES = 16 * 1024 * 1024;
const LINES_BETWEEN_SIZE_CHECKS = 1000;

/** Writes JSON lines to `runtime.log`. A log that cannot be written must not stop the daemon. */
export function createLog(directory: string, now: () => number): Log {
  const file = join(directory, "runtime.log");
  let lines = 0;
  return (level, msg, fields) => {
    try {
      if (lines++ % LINES_BETWEEN_SIZE_CHECKS === 0) startAnewWhenFull(file);
      const line = { ts: new Date(now()).toISOString(), level, msg, ...fields };
      appendFileSync(file, `${JSON.stringify(line)}\n`, { mode: 0o600 });
    } catch {}
  };
}

function startAnewWhenFull(file: string): void {
  const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
  if (size > MAX_LOG_BYTES) renameSync(file, `${file}.1`);
}

/** An error with the way to it, for the log. */
export const errorText = (error: unknown): string =>
  error instanceof Error ? (error.stack ?? error.message) : String(error);
