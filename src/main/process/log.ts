type LogSource = "main" | "renderer";
export type LogLevel = "info" | "warning" | "error";
type LogRecordSink = (source: LogSource, level: LogLevel, message: string) => void;

// Where lines end up is decided at start; until then they reach standard error alone.
let lineSink: ((line: string) => void) | undefined;
let recordSink: LogRecordSink | undefined;

export function setLogLineSink(sink: (line: string) => void): void {
  lineSink = sink;
}

export function setLogRecordSink(sink: LogRecordSink): void {
  recordSink = sink;
}

// Whoever reads standard error may end first; without a listener that would end Mivo, too.
process.stderr.on("error", () => {});

/** Writes one line of the log. Lines are kept and reported as they are: never put a secret into one. */
export function writeLogLine(line: string): void {
  process.stderr.write(`${line}\n`);
  lineSink?.(line);
  emitLogRecord("main", "info", line);
}

export function emitLogRecord(source: LogSource, level: LogLevel, message: string): void {
  try {
    recordSink?.(source, level, message);
  } catch {
    // A record is a trace for later; whoever wrote it goes on.
  }
}
