import { randomUUID } from "node:crypto";
import { redactJsonText } from "@mivo/shared/redaction/json-redact";
import { type ActivityBreadcrumb, activityBreadcrumbs, forgetActivity } from "@mivo/shared/report/activity";
import type { HealthSnapshot } from "@mivo/shared/report/health";
import type { FeedbackRequest, ReportContents, TelemetryResult } from "@mivo/shared/report/telemetry";
import type { Attachment, Envelope, Event } from "@sentry/core";
import type { StartupExit } from "../../runtime/daemon-connect";
import { scrubBreadcrumb } from "../client/privacy";
import { type Reporter, releaseOf } from "../config";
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

/** A report with all that goes along. */
interface PreparedReport {
  readonly event: Event;
  readonly attachments: readonly Attachment[];
  readonly health: Promise<HealthSnapshot | null>;
  readonly reporter: Reporter | null;
  /** What can be forgotten once the report has arrived. */
  readonly activity: readonly ActivityBreadcrumb[];
}

/** What the person has looked at leaves as they saw it, only with their last words. */
export interface ReportDraft {
  seen?: PreparedReport;
}

async function prepareReport(desk: ReportDesk, sent: FeedbackRequest): Promise<PreparedReport> {
  const { config, sources, page } = desk;
  const health = desk.health(true);
  const ownActivity = activityBreadcrumbs();
  const request =
    ownActivity.length > 0 ? { ...sent, activity: mergeActivity(ownActivity, sent.activity ?? []) } : sent;
  const reporter = desk.reporter();
  const event_id = randomUUID().replaceAll("-", "");
  const [runtimeVersion, screenshot] = await Promise.all([desk.runtimeVersion(), sources.screenshot()]);

  const reportLogFailure = (_error: unknown, site: string) => {
    const context = request.context ?? page.context ?? { locale: "en", zoom: 1, screen: "unknown" };
    void desk.reportEvent({
      type: "handled",
      site,
      code: "internal_error",
      state: null,
      context,
      ...(request.activity && { activity: request.activity }),
    });
  };
  const { report_kind, runtime_code, session_failure_reason, voice_failure } = request;
  const contact = reporter?.email;
  const attachments = await reportAttachments(sources, { report_kind }, reportLogFailure, screenshot);
  const diagnostics = await buildReportDiagnostics(sources, request, contact, attachments);
  const { tags, user, context } = buildReportContext({
    config,
    runtimeVersion,
    reporter,
    page: request.context,
    recentErrors: diagnostics.recentErrors,
  });

  const failure = runtimeStartFailure();
  const facts = {
    ...(runtime_code && { runtime_code }),
    ...(session_failure_reason && { session_failure_reason }),
  };
  const event: Event = {
    event_id,
    type: "feedback",
    level: "info",
    release: releaseOf(config),
    environment: config.environment,
    tags: {
      ...tags,
      app_commit: config.appCommit,
      ...diagnostics.tags,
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
  return { event, attachments, health, reporter, activity: ownActivity };
}

const withWords = (prepared: PreparedReport, message: string): PreparedReport => {
  const { contexts } = prepared.event;
  const feedback = { ...contexts?.feedback, message };
  return { ...prepared, event: { ...prepared.event, contexts: { ...contexts, feedback } } };
};

export async function sendFeedbackReport(desk: ReportDesk, sent: FeedbackRequest): Promise<TelemetryResult> {
  const { sources, page } = desk;
  const pageActivity = page.activity;
  const draft = desk.draft();
  const isWanted = () => desk.policy.reportAllowed() && desk.draft() === draft;
  const seen = draft.seen?.reporter === desk.reporter() ? draft.seen : undefined;
  const report = seen ? withWords(seen, sent.description) : await prepareReport(desk, sent);
  const { event, attachments, health, activity } = report;
  // The person hears whether it has arrived. One that has not must not arrive later.
  const delivery = { volatile: true };
  const result = await desk.sendReport(event, isWanted, { attachments, health, delivery });
  // Everything stays for another attempt.
  if (!result.ok) return result;

  if (desk.draft() === draft) sources.discard();
  delete draft.seen;
  forgetActivity(activity);
  if (page.activity === pageActivity) page.activity = undefined;
  return { ok: true, reference: String(event.event_id).slice(0, 8).toUpperCase() };
}

/** Makes the report and takes it back at the last moment, when nothing can be added to it any more. */
export async function readReportContents(
  desk: ReportDesk,
  request: FeedbackRequest,
): Promise<ReportContents | null> {
  const draft = desk.draft();
  const prepared = await prepareReport(desk, request);
  const { event, attachments, health } = prepared;
  const envelope = await new Promise<Envelope | null>((resolve) => {
    const parts = { attachments, health, delivery: { withhold: resolve } };
    void desk.sendReport(event, desk.policy.reportAllowed, parts).then(() => resolve(null));
  });
  if (!envelope) return null;
  draft.seen = prepared;
  return (envelope[1] as readonly EnvelopeFile[]).map(shownFile);
}

type EnvelopeFile = readonly [
  header: { readonly filename?: string; readonly content_type?: string },
  content: object | Uint8Array,
];

function shownFile([{ filename, content_type }, content]: EnvelopeFile): ReportContents[number] {
  if (!(content instanceof Uint8Array))
    return { name: "report.json", kind: "text", content: JSON.stringify(content, null, 2) };
  const name = filename ?? "";
  const bytes = Buffer.from(content);
  return content_type?.startsWith("image/")
    ? { name, kind: "picture", content: bytes.toString("base64") }
    : { name, kind: "text", content: bytes.toString() };
}
