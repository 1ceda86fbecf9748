import { TelemetryRequestSchema, type TelemetryResult } from "@mivo/shared/report/telemetry";
import { finishDesktopStartup, traceOutcome } from "./client/traces";
import type { ReportDesk } from "./facade";
import { sendFeedbackReport } from "./report/problem-report";

/** Answers what the page tells about itself. */
export async function handleTelemetryRequest(desk: ReportDesk, sent: unknown): Promise<TelemetryResult> {
  const request = TelemetryRequestSchema.safeParse(sent).data;
  if (!request) return { ok: false, error: "invalid" };
  const { page, usage, sources } = desk;
  if ("activity" in request && request.activity) page.activity = request.activity;

  switch (request.type) {
    case "trace_preference":
      return usage.tracePreference(request.enabled, request.alpha_choice);
    case "critical_ready":
      finishDesktopStartup();
      return { ok: true };
    case "critical_trace":
      desk.webTrace(request);
      return { ok: true };
    case "page":
      page.context = request.context;
      return { ok: true };
    case "crash":
      page.context = request.context ?? page.context;
      return desk.crash(request.kind, "renderer", request.stack);
    case "handled":
    case "runtime_warning":
    case "limits_compile_failed":
      return desk.reportEvent(request);
    case "log":
      sources.record(request.message);
      return { ok: true };
    case "usage":
    case "error_shown":
    case "moment":
      return usage.request(request);
    case "feedback": {
      if (desk.policy.reportAllowed())
        return traceOutcome("desktop.report.problem", () => sendFeedbackReport(desk, request));
      sources.discard();
      return { ok: false, error: "disabled" };
    }
  }
}
