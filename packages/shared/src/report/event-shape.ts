/*
 * Turns a handled report into the fingerprint, tags, contexts, exception and breadcrumbs of an
 * event. Tags and contexts read the optional details through handledDetails, so a detail that does
 * not fit its site or shape reaches neither; undefined values are then dropped by textsOf and
 * definedOf. A timed-out request is identified here as well, and what the log told about it comes
 * back in as the finding and the slow stages. Breadcrumbs from the report and from this half's own
 * trail are merged, sorted and cut before they are scrubbed.
 */
import type { z } from "zod";
import { redactText } from "../redaction/report-redact";
import { SessionIdSchema } from "../runtime/protocol/ids";
import { ACTIVITY_LIMIT, ACTIVITY_WINDOW_MS, type ActivityBreadcrumb, activityBreadcrumbs } from "./activity";
import {
  type RuntimeRecordReadStageSchema,
  type ScheduleMissingBreakdownSchema,
  SlowRequestStagesSchema,
  type WakeRecordRead,
} from "./call-diagnostics";
import type { HandledReport } from "./contract";
import { handledDetails } from "./handled-detail";
import type { RuntimeBreadcrumb } from "./refusals";
import { parseStackFrames, type StackFrame } from "./stack";

// The pieces of the crash-report service's event that both halves make out of a handled report.

type Tags = Readonly<Record<string, string>>;
type Contexts = Readonly<Record<string, Readonly<Record<string, unknown>>>>;

/** Reports with the same list are one issue at the service. */
export function handledFingerprint(report: HandledReport): readonly string[] {
  // Absent parts are left out, not kept as gaps, so the place of a part depends on those before
  // it: a protocol failure with status 500 and no runtime_code ends in "protocol", "500". Adding,
  // removing or reordering parts regroups the issues at the service.
  const { site, code, kind, runtime_code, http_status, platform_code, harness_adapter } = report;
  // Only for the listing of models does each adapter get an issue of its own; elsewhere the same
  // failure is grouped across adapters.
  const adapter = site === "runtime.list_supported_models" ? harness_adapter : undefined;
  const parts = ["handled", site, code, kind, runtime_code, http_status?.toString(), platform_code, adapter];
  return parts.filter((part) => part !== undefined);
}

/**
 * Each tag has one flat name, so where several details know the same fact, the chains of ?? decide
 * which one speaks. The more specific detail comes first and the report's own field last: a
 * marketplace failure with status 503 in a report with status 500 gives "503".
 */
export function handledTags(report: HandledReport): Tags {
  const details = handledDetails(report);
  const { marketplace_failure: marketplace, update_failure: update, record_conflict: conflict } = details;
  const { runtime_admin_timeout: admin, account_identity_check: identity } = details;
  // At other sites the adapter is left out of the tags even if the report carries one.
  const isAboutAdapter =
    report.site === "runtime.app_harness_account" || report.site === "runtime.list_supported_models";
  // The status is read from the identity check only for this one outcome; for other outcomes the
  // tag falls through to the report's own status.
  const identityStatus = identity?.check === "github_http_error" ? identity.http_status : undefined;
  // A session_id that does not fit its schema parses to undefined and costs only its own tag.
  return textsOf({
    session_id: SessionIdSchema.safeParse(report.session_id).data,
    ...routingTags(details.spawn_routing?.candidates ?? []),
    cause_code: details.cause_code,
    resume_refusal_reason: details.resume_refusal_reason,
    harness_adapter: isAboutAdapter ? report.harness_adapter : undefined,
    account_identity_check: identity?.check,
    marketplace_action: marketplace?.marketplace_action,
    failure_kind: marketplace?.failure_kind ?? report.kind,
    failure_stage: marketplace?.failure_stage ?? report.stage,
    connection_state: report.connection_state,
    admin_action: admin?.action,
    connection_generation_at_send: admin?.local_connection?.sent_generation,
    connection_generation_at_timeout: admin?.local_connection?.timeout_generation,
    replacement_runtime_seen: admin?.local_connection?.replacement_seen,
    error_class: report.error_class,
    runtime_code: report.runtime_code,
    http_status: marketplace?.http_status ?? update?.http_status ?? identityStatus ?? report.http_status,
    platform_code: report.platform_code,
    update_stage: update?.stage,
    sdk_code: update?.sdk_code,
    update_errno: update?.install_errno,
    update_error_class: update?.install_error_class,
    update_origin: update?.install_origin,
    record_collection: conflict?.collection,
    record_operation: conflict?.operation,
    record_recovery: conflict?.outcome,
  });
}

type RoutingCandidates = NonNullable<HandledReport["spawn_routing"]>["candidates"];

/** By AI app, the reasons why it was passed over. */
function routingTags(candidates: RoutingCandidates): Tags {
  // An app that is listed several times yields the same entry each time, and Object.fromEntries
  // keeps one. The Set removes repeated reasons but keeps the order of their first appearance:
  // not_installed, not_logged_in, not_installed becomes "not_installed,not_logged_in".
  const reasonsOf = (app: string) => candidates.filter(({ id }) => id === app).map(({ reason }) => reason);
  return Object.fromEntries(
    candidates.map(({ id }) => [`routing_${id}`, [...new Set(reasonsOf(id))].join(",")]),
  );
}

/**
 * Only undefined drops a tag. A 0 or a false is a finding and stays, as "0" or "false", so the
 * test must not become one for truthiness.
 */
function textsOf(values: Readonly<Record<string, string | number | boolean | undefined>>): Tags {
  return Object.fromEntries(
    Object.entries(values).flatMap(([name, value]) => (value === undefined ? [] : [[name, String(value)]])),
  );
}

/** Where a request stalled, as the Runtime's log tells, or why it does not. */
export type StageFinding = z.infer<
  typeof RuntimeRecordReadStageSchema | typeof ScheduleMissingBreakdownSchema
>;
export type SlowRequestStages = z.infer<typeof SlowRequestStagesSchema>;

/**
 * `message` is the report's own, scrubbed. Only the main process can read the Runtime's log, so only it has a
 * finding and slow stages to add.
 */
export function handledContexts(
  report: HandledReport,
  message?: string,
  finding?: StageFinding,
  slowStages?: SlowRequestStages,
): Contexts {
  const details = handledDetails(report);
  // Unlike the tag, this keeps every candidate in order, repeats included. An empty list gives an
  // empty string, which leaves the spawn_routing context out below.
  const candidates = details.spawn_routing?.candidates.map(({ id, reason }) => `${id}=${reason}`).join(",");
  // An attachment that could not be read may be named in the message, so the text is withheld and
  // only the operation and errno from attachment_copy tell what happened.
  const failure = definedOf({
    paths: report.paths,
    send_variant: report.send_variant,
    cause_code: details.cause_code,
    ...details.attachment_copy,
    message: details.cause_code === "unreadable" ? undefined : message,
  });
  // A context without a value is omitted. The failure object exists even when nothing went into
  // it, so it needs its own check for keys.
  return definedOf({
    dictation_failure: details.dictation_failure,
    dictation_feed: details.dictation_feed?.data,
    vad_capture: details.vad_capture,
    page_transition: details.page_transition,
    call_timing: callTimingContext(report, finding, slowStages),
    record_conflict: details.record_conflict,
    spawn_routing: candidates ? { candidates } : undefined,
    runtime_open: details.runtime_open,
    presence_health: details.presence_health,
    record_read_error: details.record_read_error,
    failure: Object.keys(failure).length > 0 ? failure : undefined,
  });
}

/**
 * Like textsOf, but values keep their type; null stays, since only undefined means absent.
 */
function definedOf<T>(values: Readonly<Record<string, T | undefined>>): Readonly<Record<string, T>> {
  return Object.fromEntries(
    Object.entries(values).flatMap(([name, value]) => (value === undefined ? [] : [[name, value]])),
  );
}

/**
 * Chooses one of three forms: a read after waking, a schedule check, or any other timed call. The
 * wake record comes first and replaces call_timing entirely, so its context has no request_id even
 * if the report has one.
 */
function callTimingContext(
  report: HandledReport,
  finding: StageFinding | undefined,
  slowStages: SlowRequestStages | undefined,
): Readonly<Record<string, unknown>> | undefined {
  // A finding is either an object with a stage and its elapsed time, or a bare word for why no
  // stage is known. Only the object can give runtime_stage_elapsed_ms.
  const stage = typeof finding === "object" ? finding : undefined;
  const stageElapsed = stage && { runtime_stage_elapsed_ms: stage.elapsed_ms };
  const read = reportWakeRecordRead(report);
  if (read !== undefined) {
    // The time of the timeout is taken out of the context; timedOutCall and reportWakeRecordRead
    // still give it to a caller. With a finding of handler after 7 ms, the rest gains stall_stage
    // "handler" and runtime_stage_elapsed_ms 7.
    const { timed_out_at_ms: _, ...timing } = read;
    return {
      ...timing,
      stall_stage: stage?.stage ?? "unknown",
      ...stageElapsed,
      recovery_stage: "link_publication",
    };
  }

  const { call_timing } = handledDetails(report);
  if (call_timing === undefined) return undefined;
  const { timed_out_at_ms: _, ...timing } = call_timing;
  if (scheduleCheckTimeout(report) !== undefined) {
    // Here the bare word is useful too, as the breakdown itself. It is spread after the timing and
    // so replaces the report's own value, such as "unknown" by "handler"; without a finding that
    // value remains.
    const breakdown = typeof finding === "object" ? finding.stage : finding;
    return { ...timing, ...(breakdown && { server_breakdown: breakdown }), ...stageElapsed };
  }
  const hasStages = timedOutCall(report) !== undefined;
  // Slow stages are added only to a call that timed out while connected. If they do not fit the
  // schema, the parse yields undefined, and spreading that adds nothing.
  return { ...timing, ...(hasStages && SlowRequestStagesSchema.safeParse(slowStages).data) };
}

// By what the main process finds a timed-out request in the Runtime's log.

export const reportWakeRecordRead = (report: HandledReport): WakeRecordRead | undefined =>
  handledDetails(report).wake_record_read;

/**
 * Both values are required, so a caller that gets this object need not check for half an
 * identification.
 */
interface TimedOutCall {
  readonly correlation_id: string;
  readonly timed_out_at_ms: number;
}

/**
 * Gives undefined unless a runtime call timed out over a live connection and its timing holds both
 * values. The timing is read through handledDetails, so a malformed call_timing also ends in
 * undefined. The last check is against undefined, so a time of 0 still counts.
 */
export function timedOutCall(report: HandledReport): TimedOutCall | undefined {
  const { site, kind, connection_state } = report;
  if (!site.startsWith("runtime.") || kind !== "timeout" || connection_state !== "connected")
    return undefined;
  const { correlation_id, timed_out_at_ms } = handledDetails(report).call_timing ?? {};
  if (correlation_id === undefined || timed_out_at_ms === undefined) return undefined;
  return { correlation_id, timed_out_at_ms };
}

export const scheduleCheckTimeout = (report: HandledReport): TimedOutCall | undefined =>
  report.site === "runtime.schedule_check" ? timedOutCall(report) : undefined;

/** `home` is the folder that file names are told without; the page knows none. */
export function handledException({ error_class, stack, code }: HandledReport, home: string) {
  // Either of the two is enough for an exception. A stack alone gets the type "Error"; a class
  // alone, or a stack without a frame that could be parsed, gets no stacktrace. The value is built
  // from the code, so the report's message does not enter here.
  if (error_class === undefined && stack === undefined) return {};
  const frames: readonly StackFrame[] = parseStackFrames(stack ?? "", home);
  const value = {
    type: error_class ?? "Error",
    value: `handled:${code}`,
    mechanism: { type: "generic", handled: true },
    ...(frames.length > 0 && { stacktrace: { frames } }),
  };
  return { exception: { values: [value] } };
}

// Breadcrumbs

type BreadcrumbData = Readonly<Record<string, string | number | boolean | null>>;

interface EventBreadcrumb {
  /**
   * In seconds, unlike now and the activity window, which are in milliseconds.
   */
  readonly timestamp: number;
  readonly category: string;
  readonly level: "error" | "info";
  readonly data: BreadcrumbData;
}

/** The breadcrumbs of the report and of this half, oldest first. */
export function eventBreadcrumbs(
  report: Partial<Pick<HandledReport, "activity" | "breadcrumbs" | "dictation_feed">>,
  home: string,
  now = Date.now(),
): { readonly breadcrumbs?: readonly EventBreadcrumb[] } {
  // The window is applied to this half's trail and to the report's alike, and a crumb exactly at
  // its edge stays. Shaping is only prepared here, not done.
  const activities = (crumbs: readonly ActivityBreadcrumb[] = []) =>
    crumbs
      .filter(({ timestamp }) => timestamp * 1000 >= now - ACTIVITY_WINDOW_MS)
      .map((crumb) => entryOf(crumb, () => shapeActivity(crumb, home)));
  // Refusals are not held to the window; an old one can fall out only through the limit on the
  // whole list.
  const refusals = (report.breadcrumbs ?? []).map((crumb) => entryOf(crumb, () => shapeRefusal(crumb, home)));
  const feed = report.dictation_feed && [report.dictation_feed];
  // The report may repeat what this half has recorded itself, and the feed may repeat either, so
  // each list is merged into the one before.
  const trail = merge(
    merge(activities(activityBreadcrumbs(now)), activities(report.activity)),
    activities(feed),
  );
  // Sorting must come before the cut, or the limit would drop crumbs by their source and not by
  // their age. The sort is stable, so at equal times refusals stand before activities. Shaping
  // comes last, which spares the scrubbing of crumbs that were cut.
  const breadcrumbs = merge(refusals, trail)
    .toSorted((one, other) => one.timestamp - other.timestamp)
    .slice(-ACTIVITY_LIMIT)
    .map(({ shape }) => shape());
  return breadcrumbs.length > 0 ? { breadcrumbs } : {};
}

/** A breadcrumb, shaped only once it is known to be in the event, and what tells it from others. */
interface Entry {
  /**
   * Built from the values before scrubbing, so it is for comparing only and must not get into the
   * event.
   */
  readonly key: string;
  readonly timestamp: number;
  readonly shape: () => EventBreadcrumb;
}

function entryOf(crumb: ActivityBreadcrumb | RuntimeBreadcrumb, shape: Entry["shape"]): Entry {
  const { timestamp, category, data } = crumb;
  // The properties are sorted so that their order does not matter: {tool, code} and {code, tool}
  // with the same values give one key.
  return { key: JSON.stringify([timestamp, category, Object.entries(data).toSorted()]), timestamp, shape };
}

/** All of the first list, and what the second has beyond it: each breadcrumb stands for one equal one. */
function merge(kept: readonly Entry[], added: readonly Entry[]): readonly Entry[] {
  // Counts instead of a plain set, because equal crumbs may be separate events. If the first list
  // holds a crumb twice and the second three times, two are matched and one is added; if the first
  // has none, all three are added.
  const unmatched = new Map<string, number>();
  for (const { key } of kept) unmatched.set(key, (unmatched.get(key) ?? 0) + 1);
  const rest = added.filter(({ key }) => {
    const count = unmatched.get(key) ?? 0;
    if (count > 0) unmatched.set(key, count - 1);
    return count === 0;
  });
  return [...kept, ...rest];
}

/** Words, numbers and dotted names; whatever scrubbing put a mark into is none. */
const PLAIN_TEXT = /^[a-zA-Z0-9_#*][a-zA-Z0-9_.:#*-]{0,127}$/;

/**
 * Keeps a string only if it is still plain text after scrubbing, at most 128 characters long.
 * "skill_dirs.0" passes; an empty string, or one with a space or a bracket, costs its property but
 * not the breadcrumb. Numbers, booleans and null pass unchanged.
 */
function shapeActivity({ timestamp, category, data }: ActivityBreadcrumb, home: string): EventBreadcrumb {
  // Every kind of breadcrumb is flat, which this assignment checks.
  const values: Readonly<Record<string, string | number | boolean | null | undefined>> = data;
  const kept: Record<string, string | number | boolean | null> = {};
  for (const [name, value] of Object.entries(values)) {
    // Scrubbing must come before the test, since the mark it leaves is what makes the test refuse
    // the value.
    const scrubbed = typeof value === "string" ? redactText(value, home) : value;
    if (scrubbed === undefined || (typeof scrubbed === "string" && !PLAIN_TEXT.test(scrubbed))) continue;
    kept[name] = scrubbed;
  }
  // A pending call has not failed yet, so it stays at info like a successful one. The failure
  // category is an error whatever its data says.
  const hasFailed = category === "runtime" && data.code !== "ok" && data.code !== "pending";
  return { timestamp, category, level: hasFailed || category === "failure" ? "error" : "info", data: kept };
}

function shapeRefusal({ timestamp, category, data }: RuntimeBreadcrumb, home: string): EventBreadcrumb {
  // Scrubs before cutting: a secret split by the limit might no longer be recognized. The text
  // need not be plain here, so a refusal keeps its field with the mark in it.
  const scrub = (text: string, limit: number) => redactText(text, home).slice(0, limit);
  const field = data.field === null ? null : scrub(data.field, 128);
  const scrubbed = { tool: scrub(data.tool, 64), code: scrub(data.code, 64), field };
  return { timestamp, category, level: "error", data: scrubbed };
}
