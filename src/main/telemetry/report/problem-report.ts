import { randomUUID } from "node:crypto";
import { redactJsonText } from "@mivo/shared/redaction/json-redact";
import { type ActivityBreadcrumb, activityBreadcrumbs, forgetActivity } from "@mivo/shared/report/activity";
import type { FeedbackRequest, TelemetryResult } from "@mivo/shared/report/telemetry";
import type { Attachment, Event } from "@sentry/core";
import type { StartupExit } from "../../runtime/daemon-connect";
import { scrubBreadcrumb } from "../client/privacy";
import { releaseOf } from "../config";
import type { ReportDesk } from "../facade";
import { newestWithin } from "../report-budget";
import { buildReportContext } from "../report-context";
import { buildReportDiagnostics, redactPathText } from "./diagnostics";
import { reportAttachments } from "./sources";

// What a person sends when something went wrong: their words, a picture of the app's state, its logs.

const TIMELINE_BUDGET = 30_000;
const START_FAILURE_MS = 3_600_000;

// Why the Runtime did not start, told by the Runtime side

let startFailure: { readonly note: string; readonly at: number } | undefined;

/** Notes how the Runtime ended at its start, again and again; none once it got further. */
export function setRuntimeStartFailure(exits: readonly StartupExit[]): void {
  const lines = exits.map(({ exit_code, stderr_tail }, index) => {
    const line = `Attempt ${index + 1}, no progress frame, exit code ${exit_code}`;
    return stderr_tail === "" ? line : `${line}: ${stderr_tail}`;
  });
  startFailure = lines.length > 0 ? { note: lines.join("\n"), at: Date.now() } : undefined;
}

function runtimeStartFailure(): string | undefined {
  if (startFailure && Date.now() - startFailure.at >= START_FAILURE_MS) startFailure = undefined;
  return startFailure?.note;
}

/** Writes a value for a problem report: no secrets, no paths, no address but the sender's own. */
export function scrubForReport(value: unknown, { sources, reporter }: ReportDesk): Record<string, unknown> {
  const email = reporter()?.email;
  return JSON.parse(redactJsonText(value, (text) => redactPathText(sources.redact(text, email))));
}

/** The event's breadcrumbs once more, as a file that a person can read on its own. */
export function timelineAttachment({ breadcrumbs = [] }: Event): Attachment {
  const entries = newestWithin(breadcrumbs, TIMELINE_BUDGET, (breadcrumb) =>
    scrubBreadcrumb(breadcrumb, (text) => text),
  );
  return { filename: "timeline.json", data: JSON.stringify(entries), contentType: "application/json" };
}

/** The trail of both halves. The page may repeat what this one has. */
function mergeActivity(own: readonly ActivityBreadcrumb[], sent: readonly ActivityBreadcrumb[]) {
  const unmatched = own.map((crumb) => JSON.stringify(crumb));
  const added = sent.filter((crumb) => {
    const match = unmatched.indexOf(JSON.stringify(crumb));
    if (match >= 0) unmatched.splice(match, 1);
    return match < 0;
  });
  return [...own, ...added];
}

export async function sendFeedbackReport(desk: ReportDesk, sent: FeedbackRequest): Promise<TelemetryResult> {
  const { config, sources, page } = desk;
  const health = desk.health(true);
  const ownActivity = activityBreadcrumbs();
  const request =
    ownActivity.length > 0 ? { ...sent, activity: mergeActivity(ownActivity, sent.activity ?? []) } : sent;
  const pageActivity = page.activity;
  const reporter = desk.reporter();
  const event_id = randomUUID().replaceAll("-", "");
  const [runtimeVersion, screenshot] = await Promise.all([desk.runtimeVersion(), sources.screenshot()]);

  const reportLogFailure = (_error: unknown, site: string) => {
    const context = request.context ?? page.context ?? { locale: "en", zoom: 1, screen: "unknown" };
    void desk.reportEvent({
      ...{ type: "handled", site, code: "internal_error", state: null, context },
      ...(request.activity && { activity: request.activity }),
    });
  };
  const { report_kind, runtime_code, session_failure_reason, voice_failure } = request;
  const contact = reporter?.email;
  const attachments = await reportAttachments(sources, { report_kind }, reportLogFailure, screenshot);
  const diagnostics = await buildReportDiagnostics(sources, request, contact, attachments);
  const { tags, user, context } = buildReportContext({
    ...{ config, runtimeVersion, reporter, page: request.context },
    recentErrors: diagnostics.recentErrors,
  });

  const failure = runtimeStartFailure();
  const facts = {
    ...(runtime_code && { runtime_code }),
    ...(session_failure_reason && { session_failure_reason }),
  };
  const event: Event = {
    ...{ event_id, type: "feedback", level: "info" },
    ...{ release: releaseOf(config), environment: config.environment },
    tags: {
      ...{ ...tags, app_commit: config.appCommit, ...diagnostics.tags },
      ...(report_kind && { report_kind }),
      ...facts,
    },
    ...(user && { user }),
    ...(diagnostics.breadcrumbs.length > 0 && { breadcrumbs: [...diagnostics.breadcrumbs] }),
    contexts: {
      ...diagnostics.contexts,
      feedback: {
        message: request.description,
        ...(reporter && { contact_email: reporter.email }),
        ...(reporter?.name && { name: reporter.name }),
      },
      report: scrubForReport(
        {
          ...context,
          ...(failure && { runtime_start_failure: failure }),
          app_commit: config.appCommit,
          screenshot: screenshot !== null,
          chat: request.chat !== undefined,
          ...facts,
          ...(voice_failure && { voice_failure }),
        },
        desk,
      ),
    },
  };
  const result = await desk.sendReport(event, desk.policy.reportAllowed, { attachments, health });
  // Everything stays for another attempt.
  if (!result.ok) return result;

  sources.discard();
  forgetActivity(ownActivity);
  if (page.activity === pageActivity) page.activity = undefined;
  return { ok: true, reference: event_id.slice(0, 8).toUpperCase() };
}
