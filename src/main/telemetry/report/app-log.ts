import { redactText } from "@mivo/shared/redaction/report-redact";
import type { HostPage } from "../../host";
import { emitLogRecord } from "../../process/log";
import { scrubbedStart } from "../client/privacy";
import { mapInPieces } from "../pieces";

// What the application said in the last hour, in memory alone. Reports read it; nothing writes it to disk.

const WINDOW_MS = 3_600_000;
const KEPT_ENTRIES = 2000;
/** Trimming in batches keeps writing cheap. */
const MOST_ENTRIES = 4000;
const RECENT_ERRORS = 5;
/** A page may write whole documents to its console. */
const LINE_LENGTH = 2000;

type AppLogLevel = "info" | "warn" | "error";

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
  lastHour(): Promise<string>;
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
    const shown = () => scrubbedStart(message, LINE_LENGTH, (text) => redactText(text, home));
    entry.line ??= `${new Date(at).toISOString()} ${level} ${shown()}`;
    return entry.line;
  };
  return {
    record(level, message) {
      entries.push({ at: now(), level, message });
      if (entries.length >= MOST_ENTRIES) trim();
    },
    async lastHour() {
      trim();
      return (await mapInPieces(entries, lineOf)).join("\n");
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
      appLog.record(level, withoutErrorWords(values.map(textOf).join(" ")));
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

const ERROR_WORDS = /\b(\w*(?:Error|Exception)): [\s\S]*/;
/** Where something was thrown that is no error. */
const THROWN_WORDS = /^(Uncaught(?: \(in promise\))?) (?!\w*(?:Error|Exception)(?:: |\n|$))[\s\S]*/;

/** What an error says may be private. Its report keeps that back, and so must the line that the console has of it. */
const withoutErrorWords = (message: string): string =>
  message.replace(THROWN_WORDS, "$1").replace(ERROR_WORDS, "$1");

/** Hands on what the page warns of on its console. */
export function recordPageConsole(page: Pick<HostPage, "on">, record: (line: string) => void): void {
  page.on("console-message", ({ level, message }) => {
    if (level !== "warning" && level !== "error") return;
    const line = `renderer ${level}: ${withoutErrorWords(message)}`;
    record(line);
    emitLogRecord("renderer", level, line);
  });
}
