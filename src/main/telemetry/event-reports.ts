/*
 * Decides whether an error of the main process is reported, gathers what may be said about it, and
 * builds the events. An error first gets a code or is passed over, then its details are checked
 * field by field against the report's schema. A rate key groups repeats, and the event builder
 * adds the build's tags and the user to the part that belongs to the report's type. For timeouts
 * it also asks the Runtime's log where the request stalled, and an unreadable log does not stop
 * the event.
 */
import { redactText } from "@mivo/shared/redaction/report-redact";
import { type HandledReport, HandledReportSchema, type RuntimeWarning } from "@mivo/shared/report/contract";
import {
  eventBreadcrumbs,
  handledContexts,
  handledException,
  handledFingerprint,
  handledTags,
  reportWakeRecordRead,
  type SlowRequestStages,
  type StageFinding,
  scheduleCheckTimeout,
  timedOutCall,
} from "@mivo/shared/report/event-shape";
import { TransportCauseCodeSchema } from "@mivo/shared/report/runtime-failure";
import { schemaPaths } from "@mivo/shared/report/schema-paths";
import { errorClassName, errorReportFields } from "@mivo/shared/report/stack";
import { type RuntimeErrorCode, RuntimeErrorCodeSchema } from "@mivo/shared/runtime/protocol/error-codes";
import { causeChain } from "@mivo/shared/values/cause-chain";
import { definedFields } from "@mivo/shared/values/defined";
import type { Event } from "@sentry/core";
import { z } from "zod";
import { AccountHttpError } from "../account/api";
import { DictationInferenceError } from "../dictation/inference-error";
import { isResourceExhausted, type MainReportContext } from "../process/errors";
import type { QuitDiagnostics } from "../start/quit";
import { buildTags, type LaunchContext, releaseOf, type TelemetryConfig } from "./config";
import { settleWithin } from "./health";
import {
  proxyPublishTimeoutDetail,
  proxyResolveTimeoutDetail,
  startTimeTimeoutDetail,
  startupExitCodesDetail,
} from "./report-details";

// Which failures of the main process are worth a report, and the events that they and other notable moments become.

export type MainReport =
  | HandledReport
  | RuntimeWarning
  | { readonly type: "limits_compile_failed"; readonly code: "timeout" }
  | ({ readonly type: "quit_bound" } & QuitDiagnostics);

type Details = Partial<MainReportContext>;

const codeOf = (cause: object): unknown => ("code" in cause ? cause.code : undefined);

// Handled errors

const EXPECTED_CODES: readonly RuntimeErrorCode[] = [
  "runtime_unreachable",
  "runner_offline",
  "out_of_resources",
];
/** There was no network to speak of. A connection that breaks off is another matter, and worth a report. */
const NO_NETWORK_CODES: readonly unknown[] = [
  "runtime_unreachable",
  "runner_offline",
  "ENETUNREACH",
  "ENETDOWN",
  "EHOSTUNREACH",
  "ECONNREFUSED",
  "ENOTFOUND",
  "EAI_AGAIN",
];

/** The code under which a handled error is reported; undefined for one that is not. */
export function mainHandledCode(error: unknown, context: MainReportContext): RuntimeErrorCode | undefined {
  // The order of the checks below matters: the first one that applies decides.
  const causes = causeChain(error);
  const isKnown = (code: unknown) => RuntimeErrorCodeSchema.safeParse(code).success;
  // A code given by the caller goes first; otherwise the first one in the chain that the Runtime's
  // schema knows. Codes of the system, such as "EACCES", are skipped here.
  const candidate = context.code ?? causes.map(codeOf).find(isKnown);
  // With no known code the fault is still reported, under the general one.
  const code = RuntimeErrorCodeSchema.catch("internal_error").parse(candidate);
  // Stands before the transport check, so a failure that the caller expected is silent whatever
  // its kind.
  if (context.expected !== undefined) return undefined;
  // Must come before the expected codes: a broken transport often carries "runtime_unreachable",
  // which the next line would drop.
  if (context.failure?.kind === "transport") return code;
  if (EXPECTED_CODES.includes(code) || isResourceExhausted(error)) return undefined;
  // An abort anywhere in the chain counts, also when another error was wrapped around it.
  if (causes.some((cause) => "name" in cause && cause.name === "AbortError")) return undefined;

  // An update that cannot be looked for or fetched is worth knowing, whatever the network says.
  const stage = HandledReportSchema.shape.update_failure.safeParse(context.updateFailure).data?.stage;
  // Without a valid stage, or while installing, a network code excuses the failure. In another
  // valid stage it does not: "ECONNREFUSED" during a download is reported as "internal_error".
  const mayBeOffline = stage === undefined || stage === "install";
  if (mayBeOffline && causes.some((cause) => NO_NETWORK_CODES.includes(codeOf(cause)))) return undefined;
  return code;
}

/**
 * The schemas field by field, so that one invalid detail is dropped by itself and the others stay.
 */
const DETAILS = HandledReportSchema.shape;

/** What the report says beyond where it happened; a detail that is not as declared is left out. */
export function handledDetailFields(
  error: unknown,
  context: MainReportContext,
  home: string,
): Partial<HandledReport> {
  // Searched through the whole chain, since the refusal is often the cause of a more general
  // error.
  const refusal = causeChain(error).find((cause) => cause instanceof AccountHttpError);
  const httpStatus = DETAILS.http_status.safeParse(context.httpStatus).data;
  const { requestSchema } = context;
  // The context's schema is checked at run time before use; anything else yields no paths.
  const paths = requestSchema instanceof z.core.$ZodType ? schemaPaths(error, requestSchema) : undefined;
  // Later entries win. A status from the context is replaced by that of a refusal, and a stated
  // failure has the last word on the kind: 418 in the context, a refusal with 500 and a timeout
  // give kind "timeout" with status 500.
  const fields: Partial<HandledReport> = {
    session_id: DETAILS.session_id.safeParse(context.sessionId).data,
    ...errorReportFields(error, home, context.site),
    ...(context.site === "main.dictation" &&
      error instanceof DictationInferenceError && { dictation_failure: error.failure }),
    ...(httpStatus !== undefined && { kind: "protocol", http_status: httpStatus }),
    ...(refusal && {
      kind: "protocol",
      http_status: DETAILS.http_status.safeParse(refusal.status).data,
      platform_code: refusal.code,
    }),
    ...(context.failure && { kind: context.failure.kind, error_class: errorClassName(error) }),
    paths: paths && [...paths],
    marketplace_failure: DETAILS.marketplace_failure.safeParse(context.marketplaceFailure).data,
    update_failure: DETAILS.update_failure.safeParse(context.updateFailure).data,
    runtime_open: DETAILS.runtime_open.safeParse(context.runtimeOpen).data,
    cause_code: TransportCauseCodeSchema.safeParse(context.causeCode).data,
    presence_health: DETAILS.presence_health.safeParse(context.presenceHealth).data,
    vad_capture: DETAILS.vad_capture.safeParse(
      String(context.site) === "voice.brainstorm" ? context.vadCapture : undefined,
    ).data,
  };
  // Rejected details are undefined at this point and are removed, so the report does not list them
  // as empty keys.
  return definedFields(fields);
}

// How often the same may be reported

type ExitCode = NonNullable<HandledReport["update_failure"]>["install_exit_code"];

/** The exit code of a Linux package that could not be installed. */
export function debInstallExitCode(report: MainReport, hasLinuxTail: boolean): ExitCode {
  // The exit code counts only for a failed installation whose installer output is at hand. The
  // rate key, the tag and the output's context all depend on this one answer, so they stay in
  // step.
  const isInstall = report.type === "handled" && report.site === "update.install" && hasLinuxTail;
  const failure = isInstall ? report.update_failure : undefined;
  return failure?.stage === "install" ? failure.install_exit_code : undefined;
}

/** Whether the details carry what a Linux installer wrote. */
export const hasLinuxTail = ({ platform }: Pick<TelemetryConfig, "platform">, details: Details): boolean =>
  platform === "linux" && details.installStderr !== undefined;

/**
 * Goes through the same check as the event's proxy context, so a trigger that the check does not
 * accept for this site and kind is not taken for a retry.
 */
const isProxyRetry = ({ site, kind }: HandledReport, { proxyResolve }: Details): boolean =>
  proxyResolveTimeoutDetail(site, kind, proxyResolve)?.refresh_trigger === "retry";

/**
 * For these sites the code alone is too coarse a key, so the whole fingerprint is used.
 */
const isToldApart = (site: string) =>
  site.startsWith("main.account.") || site === "runtime.list_supported_models";

/**
 * Reports with the same key are counted as one kind. The order in the handled case matters:
 * package installations first, then proxy retries, then the general rule.
 */
export function eventRateKey(report: MainReport, linuxTail: boolean, details: Details): string {
  switch (report.type) {
    case "quit_bound":
      return "quit_bound";
    case "runtime_warning":
      return `runtime_warning:${report.code}:${report.engine}`;
    case "limits_compile_failed":
      return `limits:${report.code}`;
    case "handled": {
      const { site, code } = report;
      // The exit code is left out of the key, so installations that failed with 1 and with 100
      // count together.
      if (debInstallExitCode(report, linuxTail) !== undefined) return "handled:update.install:deb";
      if (isProxyRetry(report, details)) return `handled:${site}:${code}:retry`;
      // A refused account request gives "handled:main.account.request:internal_error:500", so
      // another status is counted apart; most sites stop after the code.
      return isToldApart(site) ? handledFingerprint(report).join(":") : `handled:${site}:${code}`;
    }
  }
}

// Events

/** What the Runtime's log tells about a request that timed out. */
interface StageLookups {
  /**
   * Null means that the log was read and holds nothing of the request, which differs from a
   * rejected promise, where the log could not be read.
   */
  readonly recordReadStage?: (
    correlationId: string,
    timedOutAt: number,
    isScheduleCheck: boolean,
  ) => Promise<Exclude<StageFinding, string> | null>;
  readonly slowRequestStages?: (
    correlationId: string,
    timedOutAt: number,
  ) => Promise<SlowRequestStages | null>;
}

/**
 * What an event is built from: the report itself, who and which build it comes from, and the
 * details and lookups that add to it.
 */
interface MainEventParts {
  readonly report: MainReport;
  readonly launch: LaunchContext;
  readonly config: TelemetryConfig;
  /** Reports that were held back since the last one. */
  readonly dropped: number;
  readonly lookups: StageLookups;
  readonly details: Details;
}

/** Every event of the desktop names this platform to the service. */
export const EVENT_PLATFORM = "javascript";

export async function buildMainEvent(parts: MainEventParts): Promise<Event> {
  const { report, launch, config, dropped } = parts;
  const every = { release: releaseOf(config), environment: config.environment, platform: EVENT_PLATFORM };
  // The version is taken out because the quit event goes without it as a tag; the other events get
  // it back below.
  const { app_version, ...tags } = buildTags(config);
  // Answered first and without any lookup. This event names no user and does not mention held-back
  // reports.
  if (report.type === "quit_bound") {
    const { windows, tray, resources } = report;
    return {
      ...every,
      level: "error",
      message: "quit bound fired",
      fingerprint: ["quit-bound"],
      tags: { ...tags, process: "main" },
      extra: { windows, tray, resources },
    };
  }
  // The report's part is spread over the common fields, and its tags are merged after those of the
  // build, so they win on an equal name. User and held-back count are set last.
  const own = await ownParts(report, parts);
  return {
    ...every,
    ...own,
    tags: { ...tags, app_version, ...own.tags },
    user: { id: launch.verifiedUserId, ip_address: "{{auto}}" },
    ...(dropped > 0 && { extra: { dropped_since_last_event: dropped } }),
  };
}

/**
 * The quit report is excluded by type, so the switch below covers what is left and needs no
 * default.
 */
async function ownParts(
  report: Exclude<MainReport, { type: "quit_bound" }>,
  parts: MainEventParts,
): Promise<Event> {
  const { platform: os } = parts.config;
  switch (report.type) {
    case "handled":
      return handledEvent(report, parts);
    case "runtime_warning": {
      const { code, engine, engine_version } = report;
      // An unknown engine version is left off the tags but stays in the context as null.
      return {
        level: "warning",
        message: `runtime:${code}`,
        fingerprint: ["runtime-warning", code],
        tags: { warning_code: code, engine, ...(engine_version !== null && { engine_version }) },
        contexts: { runtime_warning: { code, engine, engine_version, os } },
      };
    }
    case "limits_compile_failed": {
      const { code } = report;
      return {
        level: "error",
        message: `limits:${code}`,
        fingerprint: ["limits-compile-failed", code],
        tags: { failure_code: code },
        contexts: { limits_compile: { code, os } },
      };
    }
  }
}

async function handledEvent(
  report: HandledReport,
  { config, lookups, details }: MainEventParts,
): Promise<Event> {
  const { site, kind, code, state, context } = report;
  const { home } = config;
  // Undefined for anything but a failed Linux package; the tag and the installer's output below
  // hang on it.
  const exitCode = debInstallExitCode(report, hasLinuxTail(config, details));
  // Worked out once because it goes into both the context and the tags, which must agree.
  const session_state = state ?? "unknown";
  // Redacted before it is cut to 500 characters. Cut first, a text that redaction recognises as a
  // whole could be split at the end and slip through in part.
  const message = report.message && redactText(report.message, home).slice(0, 500);
  const { finding, slowStages } = await findStages(report, lookups);
  const exitCodes = startupExitCodesDetail(site, details.startupExitCodes);
  // Entries that do not apply are undefined here and fall away when the event is put together. The
  // shared contexts come last and win on an equal name.
  const contexts = {
    report: { ...context, session_state },
    stderr_tail: exitCode === undefined ? undefined : { ...Object(details.installStderr) },
    proxy_publish: proxyPublishTimeoutDetail(site, kind, details.proxyPublish),
    proxy_resolve: proxyResolveTimeoutDetail(site, kind, details.proxyResolve),
    process_start_time: startTimeTimeoutDetail(site, kind, details.processStartTime),
    runtime_startup: exitCodes && { stage: "before_progress", exit_codes: exitCodes },
    ...handledContexts(report, message, finding, slowStages),
  };
  const { breadcrumbs = [] } = eventBreadcrumbs(report, home);
  // The fingerprint gets an extra "retry" for proxy retries, so the service groups them apart just
  // as the rate key counts them apart.
  return {
    level: "error",
    message: `handled:${code}`,
    ...handledException(report, home),
    ...(breadcrumbs.length > 0 && { breadcrumbs: [...breadcrumbs] }),
    fingerprint: [...handledFingerprint(report), ...(isProxyRetry(report, details) ? ["retry"] : [])],
    tags: {
      error_code: code,
      error_site: site,
      ...handledTags(report),
      ...(exitCode !== undefined && { update_install_exit_code: String(exitCode) }),
      screen: context.screen,
      session_state,
    },
    contexts: definedFields(contexts),
  } as Event;
}

/** Looks in the Runtime's log where a request stalled. A log that is slow to read does not hold up the report. */
async function findStages(
  report: HandledReport,
  { recordReadStage, slowRequestStages }: StageLookups,
): Promise<{ readonly finding?: StageFinding; readonly slowStages?: SlowRequestStages }> {
  // Three kinds of timeout are tried in turn, and the first that fits decides which lookup is
  // asked.
  const check = scheduleCheckTimeout(report);
  if (check) {
    // With no way to read the log nothing is claimed, instead of reporting that the request was
    // not received.
    if (!recordReadStage) return {};
    const lookup = recordReadStage(check.correlation_id, check.timed_out_at_ms, true);
    // Keeps two outcomes apart: the fallback says that the log gave no answer, while null from a
    // log that was read becomes "not_received".
    return { finding: (await settleWithin(lookup, "log_unavailable" as const)) ?? "not_received" };
  }
  const read = reportWakeRecordRead(report);
  // Without a correlation id there is nothing to search for, and the report goes on to the general
  // case below.
  if (read?.correlation_id !== undefined) {
    const lookup = recordReadStage?.(read.correlation_id, read.timed_out_at_ms, false);
    // Here a failed lookup and an empty one count the same: the event is sent without a finding.
    const finding = lookup && (await settleWithin(lookup, null));
    return finding ? { finding } : {};
  }
  const call = timedOutCall(report);
  // Stays undefined when the report is no timed-out call or the lookup was not supplied, and then
  // nothing is awaited.
  const lookup = call && slowRequestStages?.(call.correlation_id, call.timed_out_at_ms);
  const slowStages = lookup && (await settleWithin(lookup, null));
  return slowStages ? { slowStages } : {};
}
