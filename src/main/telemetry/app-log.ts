import { redactText } from "@mivo/shared/redaction/report-redact";
import type { HostPage } from "../host";
import { emitLogRecord } from "../process/log";

// What the application said in the last hour, in memory alone. Reports read it; nothing writes it to disk.

const WINDOW_MS = 3_600_000;
const KEPT_ENTRIES = 2000;
/** Trimming in batches keeps writing cheap. */
const MOST_ENTRIES = 4000;
const RECENT_ERRORS = 5;

export type AppLogLevel = "info" | "warn" | "error";

interface Entry {
  readonly at: number;
  readonly level: AppLogLevel;
  readonly message: string;
  /** The line that a report carries, made when the first one asks. */
  line?: string;
}

export interface AppLog {
  record(level: AppLogLevel, message: string): void;
  /** One line for each entry, without secrets. */
  lastHour(): string;
  /** The newest errors, oldest first. */
  recentErrors(): readonly string[];
}

export function createAppLog(now: () => number, home: string): AppLog {
  let entries: Entry[] = [];
  const trim = () => {
    const start = now() - WINDOW_MS;
    entries = entries.filter(({ at }) => at >= start).slice(-KEPT_ENTRIES);
  };
  const lineOf = (entry: Entry): string => {
    const { at, level, message } = entry;
    entry.line ??= `${new Date(at).toISOString()} ${level} ${redactText(message, home)}`;
    return entry.line;
  };
  return {
    record(level, message) {
      entries.push({ at: now(), level, message });
      if (entries.length >= MOST_ENTRIES) trim();
    },
    lastHour() {
      trim();
      return entries.map(lineOf).join("\n");
    },
    recentErrors() {
      trim();
      return entries
        .filter(({ level }) => level === "error")
        .slice(-RECENT_ERRORS)
        .map(lineOf);
    },
  };
}

/** Keeps what the main process warns of on its console. */
export function captureConsole(console: Pick<Console, "warn" | "error">, appLog: AppLog): void {
  for (const level of ["warn", "error"] as const) {
    const write = console[level];
    console[level] = (...values: unknown[]) => {
      appLog.record(level, values.map(textOf).join(" "));
      write.apply(console, values);
    };
  }
}

function textOf(value: unknown): string {
  try {
    return String(value);
  } catch {
    return Object.prototype.toString.call(value);
  }
}

/** Hands on what the page warns of on its console. */
export function recordPageConsole(page: Pick<HostPage, "on">, record: (line: string) => void): void {
  page.on("console-message", ({ level, message }) => {
    if (level !== "warning" && level !== "error") return;
    const line = `renderer ${level}: ${message}`;
    record(line);
    emitLogRecord("renderer", level, line);
  });
}
