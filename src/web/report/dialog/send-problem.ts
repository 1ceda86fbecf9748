import type { FeedbackRequest, TelemetryResult } from "@mivo/shared/report/telemetry";
import { sendTelemetry } from "../../telemetry/send";

/** The main process looks at the health of everything for 18 seconds at most and sends for 15; 2 are to spare. */
const REPORT_SEND_TIMEOUT_MS = 16_000 + 2000 + 15_000 + 2000;

export type ReportOutcome =
  | { readonly phase: "sent"; readonly reference: string | null }
  | { readonly phase: "off" | "failed" | "offline" };

const TIMED_OUT: TelemetryResult = { ok: false, error: "failed" };

export async function sendProblemReport(request: FeedbackRequest): Promise<ReportOutcome> {
  if (!navigator.onLine) return { phase: "offline" };
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<TelemetryResult>((resolve) => {
    timer = setTimeout(resolve, REPORT_SEND_TIMEOUT_MS, TIMED_OUT);
  });
  const result = await Promise.race([sendTelemetry(request), timeout]);
  clearTimeout(timer);
  if (result.ok) return { phase: "sent", reference: result.reference ?? null };
  return { phase: result.error === "disabled" ? "off" : "failed" };
}
