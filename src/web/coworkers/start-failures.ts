/*
 * Records a failed start as one log line and one timeline entry, and reports it as a handled error
 * where nobody has done so yet. A result enters through reportFailedResult, which lets a success
 * pass; a failure is reduced to a refused tool or a failed step, and reportStartFailure writes it
 * out. startFailureOf belongs before that path, as it makes the failure out of a Runtime error.
 * Reasons are narrowed down before they are written.
 */
import { DiagnosticRuntimeVersionSchema } from "@mivo/shared/report/breadcrumbs";
import { reportHandledError } from "@mivo/shared/report/handled";
import { launchFailure, type RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { logLine } from "../report/crash";
import { recordFailure } from "../report/timeline";
import type { StartFailure, StartResult } from "./start-result";

// One record of each start that failed: in the log, in the trail of what happened, and where it is a fault, a report.

type StartAction = "training" | "teaching" | "chat";

/** A tool of the Runtime refused. The call itself has reported that. */
interface RefusedTool {
  readonly tool: string;
  readonly error: RuntimeErrorData;
  readonly runtimeVersion?: string | undefined;
}

interface FailedStep {
  readonly tool: string;
  readonly code: "folder" | "files" | "data";
  readonly reason: string | null;
  readonly reported?: boolean | undefined;
}

/**
 * Serves two ends: only these reasons of a refused skill read are written down, and startFailureOf
 * takes them as the sign that path_not_found came from reading skills. Being a set of unknown, it
 * accepts a reason that has not been checked yet.
 */
const SKILL_READ_REASONS: ReadonlySet<unknown> = new Set([
  "launch_cwd",
  "installed_folder_missing",
  "skill_missing",
  "timeout",
  "busy",
]);

/** A reason that is no plain identifier may hold something of the person's. */
const normalizeFailureReason = (reason: string): string =>
  /^[a-z][a-z0-9_]{0,63}$/.test(reason) ? reason : "other";

function skillReadReason({ tool, error }: RefusedTool): string | null {
  const reason = error.details?.reason;
  return tool === "workspace_skills" && typeof reason === "string" && SKILL_READ_REASONS.has(reason)
    ? reason
    : null;
}

export function reportStartFailure(action: StartAction, failure: RefusedTool | FailedStep): void {
  // Only a refused tool has an `error` field, so a failed step must not be given one.
  const isRefusal = "error" in failure;
  const { tool } = failure;
  const code = isRefusal ? failure.error.code : failure.code;
  const stepReason = isRefusal ? null : failure.reason;
  // A refusal's reason has to be on the list, or it is dropped. A step's reason only has to look
  // like an identifier: "cwd_missing" stays, while "/home/mia" becomes "other".
  const reason = isRefusal
    ? skillReadReason(failure)
    : stepReason === null
      ? null
      : normalizeFailureReason(stepReason);
  // safeParse does not throw. A version that does not fit the schema comes out as undefined, and
  // the field is left out below.
  const version =
    isRefusal && tool === "workspace_skills"
      ? DiagnosticRuntimeVersionSchema.safeParse(failure.runtimeVersion).data
      : undefined;

  // Only folder and file steps that are not marked as reported get here. Data failures are still
  // logged, but not reported. A cancelled start or a missing folder is reported as expected.
  if (!isRefusal && code !== "data" && failure.reported !== true)
    reportHandledError(new Error(`A ${action} did not start`), {
      site: [action, tool].join("."),
      code: reason ?? "internal_error",
      ...(reason === "cancelled" && { expected: "cancel" }),
      ...(reason === "cwd_missing" && { expected: "absent" }),
    });

  const fields = [
    `action=${action}`,
    `tool=${tool}`,
    `code=${code}`,
    ...(reason === null ? [] : [`reason=${reason}`]),
    ...(version === undefined ? [] : [`runtime_version=${version}`]),
  ];
  logLine(`start failed: ${fields.join(" ")}`);
  recordFailure(
    { action, tool, file: null, code, reason, ...(version && { runtime_version: version }) },
    Date.now(),
  );
}

/** Why the Runtime started no chat. */
export function startFailureOf(error: RuntimeErrorData, skillReadRuntimeVersion?: string): StartFailure {
  const { code, details } = error;
  if (code === "workspace_failed") return { ok: false, kind: "files" };
  if (code !== "path_not_found") return launchFailure(error);
  // The coworker or the project has been removed meanwhile.
  if (!SKILL_READ_REASONS.has(details?.reason)) return { ok: false, kind: "data" };
  // Both results below carry the error along. That is what makes reportChatStartFailure name
  // workspace_skills instead of a tool chosen by kind.
  const failure = { skillReadError: error, ...(skillReadRuntimeVersion && { skillReadRuntimeVersion }) };
  return details?.reason === "launch_cwd"
    ? { ok: false, kind: "folder", error: "unavailable", reason: "cwd_missing", ...failure }
    : { ok: false, kind: "files", ...failure };
}

function startFailureDetails(failure: StartFailure): RefusedTool | FailedStep {
  switch (failure.kind) {
    case "runtime":
      return { tool: "spawn", error: failure.error };
    case "folder": {
      // Without a reason of its own, the kind of error takes its place, so a bare "unreadable" is
      // recorded as reason=unreadable.
      const { error, reason = error, reported } = failure;
      const tool = reason === "cwd_missing" ? "read_project_memory" : "resolve_chat_folder";
      return { code: "folder", tool, reason, reported };
    }
    case "files":
      return { code: "files", tool: "read_agent_file", reason: null, reported: failure.reported };
    default:
      return { code: "data", tool: "records_get", reason: null };
  }
}

export function reportChatStartFailure(failure: StartFailure): void {
  // A skill read error outranks the kind of failure. It is then recorded as a refusal, which sends
  // no second report.
  const { skillReadError: error, skillReadRuntimeVersion: runtimeVersion } = failure;
  reportStartFailure(
    "chat",
    error ? { tool: "workspace_skills", error, runtimeVersion } : startFailureDetails(failure),
  );
}

/** Records a start that failed, and gives the result on. */
export function reportFailedResult(result: StartResult): StartResult {
  if (!result.ok) reportChatStartFailure(result);
  return result;
}
