import type { MivoBridge } from "@mivo/shared/bridge/members";
import { activityBreadcrumbs, forgetActivity } from "@mivo/shared/report/activity";
import { forgetRuntimeBreadcrumbs, runtimeBreadcrumbs } from "@mivo/shared/report/refusals";
import {
  type TelemetryRequest,
  TelemetryRequestSchema,
  type TelemetryResult,
  TelemetryResultSchema,
} from "@mivo/shared/report/telemetry";
import { bridgeOf } from "../device/bridge";
import { errorEventFor } from "./page-events";

/** The requests that say what led up to them. */
type ActiveRequest = Extract<TelemetryRequest, { activity?: unknown }>;
const WITH_ACTIVITY: ReadonlySet<string> = new Set<ActiveRequest["type"]>([
  "feedback",
  "handled",
  "crash",
  "page",
  "usage",
]);
const carriesActivity = (request: TelemetryRequest): request is ActiveRequest =>
  WITH_ACTIVITY.has(request.type);

/**
 * The one way by which the page tells about itself: an error report goes to the crash-report client, all else
 * over the bridge. Never fails: whatever went wrong is in the result.
 */
export async function sendTelemetry(
  request: TelemetryRequest,
  bridge?: Pick<MivoBridge, "telemetry"> | null,
): Promise<TelemetryResult> {
  const isReport = request.type === "feedback" || request.type === "handled";
  const refusals = isReport && request.breadcrumbs === undefined ? runtimeBreadcrumbs() : [];
  const activity = carriesActivity(request) ? (request.activity ?? activityBreadcrumbs()) : [];
  // Error reports leave out an empty trail; feedback never gets refusals, its delivery only clears them.
  const isError = request.type === "handled" || request.type === "crash";
  const valid = TelemetryRequestSchema.safeParse({
    ...request,
    ...(request.type === "handled" && refusals.length > 0 && { breadcrumbs: refusals }),
    ...(carriesActivity(request) && (!isError || activity.length > 0) && { activity }),
  });
  if (!valid.success) return { ok: false, error: "invalid" };

  try {
    const reported = errorEventFor(valid.data);
    if (reported !== undefined) return reported;
    const target = bridge ?? bridgeOf();
    if (target === null) return { ok: false, error: "unavailable" };
    const result = TelemetryResultSchema.parse(await target.telemetry(valid.data));
    if (result.ok && request.type === "feedback") {
      forgetRuntimeBreadcrumbs(refusals);
      forgetActivity(activity);
    }
    return result;
  } catch {
    return { ok: false, error: "failed" };
  }
}
