const ERROR_REPORTS: readonly unknown[] = ["crash", "handled", "runtime_warning", "limits_compile_failed"];

/** Whether a telemetry request reports an error: those take the crash-report client's own way, never the channel. */
export const isErrorReport = (request: unknown): boolean =>
  typeof request === "object" &&
  request !== null &&
  "type" in request &&
  ERROR_REPORTS.includes(request.type);
