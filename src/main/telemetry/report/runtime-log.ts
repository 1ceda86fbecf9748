import { setImmediate } from "node:timers/promises";
import {
  RECORD_READ_STAGE_MSG,
  RuntimeRecordReadStageSchema,
  SCHEDULE_CHECK_STAGE_MSG,
  SLOW_REQUEST_STAGES_MSG,
  SlowRequestStagesSchema,
} from "@mivo/shared/report/call-diagnostics";
import { z } from "zod";
import { errorCode } from "../../process/errors";
import { readLogTail, tailBytes } from "./file-tail";
import { toldError } from "./told-errors";

const WINDOW_MS = 3_600_000;
const REPORT_BYTES = 75_000;
/** Characters that are scrubbed at one go: the main process must not stand still for long. */
const PIECE_LENGTH = 32_000;

/** Hears why the log could not be reported as it is. */
export type LogFailure = (error: unknown, site: string) => void;

/** The newest lines of the Runtime's log of the last hour, without secrets, or why there are none. */
export async function reportRuntimeLog(
  path: string,
  now: number,
  scrub: (text: string) => string,
  onFailure: LogFailure,
): Promise<string> {
  let log: string;
  try {
    log = await readLogTail(path);
  } catch (error) {
    const code = errorCode(error);
    if (code === "ENOENT") return "Runtime log file is missing (ENOENT); logging state is unknown.";
    onFailure(error, "report.runtime_log.read");
    return scrub(`Runtime log read failed (${code}): ${error instanceof Error ? error.message : error}`);
  }
  if (log === "") return "Runtime log file is empty.";
  try {
    const recent = await scrubNewest(log.split("\n"), (line) => isSince(line, now - WINDOW_MS), scrub);
    return recent === "" ? "No Runtime log lines were recorded in the last hour." : recent;
  } catch (error) {
    onFailure(error, "report.runtime_log.redact");
    return "Runtime log redaction failed; log omitted.";
  }
}

/** Goes backwards, and only as far as a report has room. */
async function scrubNewest(
  lines: readonly string[],
  isWanted: (line: string) => boolean,
  scrub: (text: string) => string,
): Promise<string> {
  let scrubbed = "";
  let end = lines.length;
  while (end > 0 && Buffer.byteLength(scrubbed) <= REPORT_BYTES) {
    const piece: string[] = [];
    for (let length = 0; end > 0 && length < PIECE_LENGTH; end--) {
      const line = lines[end - 1] ?? "";
      length += Math.min(line.length, REPORT_BYTES) + 1;
      if (isWanted(line)) piece.push(toldLine(line));
    }
    if (piece.length > 0) {
      const text = scrub(piece.reverse().join("\n"));
      scrubbed = scrubbed === "" ? text : `${text}\n${scrubbed}`;
    }
    await setImmediate();
  }
  return tailBytes(scrubbed, REPORT_BYTES);
}

const SENTENCE = /^[a-z][a-z ,'’]*/i;

/** A line as the Runtime itself wrote it: what others said, such as a command that failed, stands in its errors. */
function toldLine(line: string): string {
  try {
    if (line.length <= REPORT_BYTES) return JSON.stringify(JSON.parse(line, toldField));
  } catch {}
  return `A line of ${line.length} characters was left out.`;
}

function toldField(name: string, value: unknown): unknown {
  if (typeof value !== "string" || name === "ts") return value;
  // What a library wrote to the console goes on with values.
  if (name === "msg") return SENTENCE.exec(value)?.[0].trim() ?? "…";
  return name === "error" || /\s/.test(value) ? toldError(value) : value;
}

const TIME = /"ts"\s*:\s*(?:"([^"]*)"|(\d+))/;

function isSince(line: string, start: number): boolean {
  const [, date, milliseconds] = TIME.exec(line) ?? [];
  return (date === undefined ? Number(milliseconds) : Date.parse(date)) >= start;
}

// What the log says of one request

const StageLineSchema = z.object({ msg: z.string(), correlation_id: z.string(), ts: z.iso.datetime() });

/** What the last line of that kind tells of the request, as long as it was written before the request timed out. */
async function findStages<Stages>(
  path: string,
  message: string,
  schema: z.ZodType<Stages>,
  correlationId: string,
  timedOutAt: number,
): Promise<Stages | null> {
  const log = await readLogTail(path);
  for (const line of log.split("\n").toReversed()) {
    const isCandidate = line.startsWith('{"ts":') && line.trimEnd().endsWith("}");
    if (!isCandidate || !line.includes(message) || !line.includes(correlationId)) continue;
    const entry: unknown = JSON.parse(line);
    const { msg, correlation_id, ts = "" } = StageLineSchema.safeParse(entry).data ?? {};
    const isWanted = msg === message && correlation_id === correlationId && Date.parse(ts) <= timedOutAt;
    const stages = isWanted ? schema.safeParse(entry) : undefined;
    if (stages?.success) return stages.data;
  }
  return null;
}

export const findReadStage = (path: string, id: string, timedOutAt: number, isScheduleCheck: boolean) =>
  findStages(
    path,
    isScheduleCheck ? SCHEDULE_CHECK_STAGE_MSG : RECORD_READ_STAGE_MSG,
    RuntimeRecordReadStageSchema,
    id,
    timedOutAt,
  );

export const findSlowRequestStages = (path: string, id: string, timedOutAt: number) =>
  findStages(path, SLOW_REQUEST_STAGES_MSG, SlowRequestStagesSchema, id, timedOutAt);
