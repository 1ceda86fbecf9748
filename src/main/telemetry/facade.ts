import { isDeepStrictEqual } from "node:util";
import type { ReportInfo } from "@mivo/shared/bridge/report-info";
import type { ActivityBreadcrumb } from "@mivo/shared/report/activity";
import type { ReportContext } from "@mivo/shared/report/contract";
import type { HealthSnapshot } from "@mivo/shared/report/health";
import {
  type CrashKind,
  type FeedbackRequest,
  type ReportContents,
  TelemetryRequestSchema,
  type TelemetryResult,
} from "@mivo/shared/report/telemetry";
import { causeChain } from "@mivo/shared/values/cause-chain";
import type { Attachment, Event } from "@sentry/core";
import type { ConfirmedAccount } from "../account/session";
import type { HostCrashReporter } from "../host";
import type { MainReportContext } from "../process/errors";
import type { QuitDiagnostics } from "../start/quit";
import { type EarlySentryBootstrap, type NativeCrashReports, startNativeCrashReports } from "./bootstrap";
import type { Delivery, SentryClient } from "./client/client";
import { createSentryPolicy, type SentryPolicy } from "./client/policy";
import { createSessionHolder, preflightSentry } from "./client/session";
import { createWebStartupTrace, type WebStartupTrace } from "./client/traces";
import {
  type LaunchContext,
  LaunchContextSchema,
  type Reporter,
  type TelemetryConfig,
  TelemetryConfigSchema,
} from "./config";
import { buildCrashEvent } from "./crash-event";
import {
  buildMainEvent,
  eventRateKey,
  handledDetailFields,
  hasLinuxTail,
  type MainReport,
  mainHandledCode,
} from "./event-reports";
import { settleWithin } from "./health";
import { readPageEvent } from "./page-events";
import {
  type ReportDraft,
  readReportContents,
  scrubForReport,
  timelineAttachment,
} from "./report/problem-report";
import type { ReportSources } from "./report/sources";
import { fitEvent } from "./report-budget";
import { handledPageContext } from "./report-context";
import { handleTelemetryRequest } from "./requests";
import { createUsageFacade, type UsageFacade } from "./usage/facade";
import type { UsageHost } from "./usage/host";

const RUNTIME_VERSION_MS = 2000;
/** A health snapshot takes 16 seconds at most. */
const HEALTH_MS = 18_000;

interface TelemetryOptions {
  /** Checked here; with a wrong one nothing is reported in this run. */
  readonly config: unknown;
  readonly env: NodeJS.ProcessEnv;
  readonly client: SentryClient;
  readonly bootstrap: EarlySentryBootstrap;
  readonly sources: ReportSources;
  readonly crashReporter: HostCrashReporter;
  readonly health: (force: boolean) => Promise<HealthSnapshot | null>;
  readonly usageHost?: UsageHost;
}

/** The one way by which the main process reports anything, for itself and for the page. Nothing in it throws. */
export interface Telemetry {
  /** Answers a request of the page. */
  readonly handle: (request: unknown) => Promise<TelemetryResult>;
  /** Takes an event of the page's crash-report client. */
  readonly capturePageEvent: (event: unknown) => TelemetryResult;
  /** For `observeHandledErrors`. */
  readonly reportHandled: (error: unknown, context: MainReportContext) => Promise<TelemetryResult>;
  readonly crash: (kind: CrashKind, process: "main" | "renderer", stack?: string) => Promise<TelemetryResult>;
  readonly quitBound: (details: QuitDiagnostics) => Promise<TelemetryResult>;
  readonly reportInfo: () => Promise<ReportInfo>;
  /** The person's report as it would leave now. If they send it after that, it is this one that leaves. */
  readonly reportContents: (request: FeedbackRequest) => Promise<ReportContents | null>;
  /** A fresh picture of the window as base64 of a JPEG, kept for the next problem report. */
  readonly reportPreview: () => Promise<string | null>;
  /** Also keeps back a report that is on its way out. */
  readonly reportDiscard: () => void;
  /** Hears who is signed in, and null once nobody is. */
  readonly setAccount: (confirmed: ConfirmedAccount | null) => void;
  readonly startNativeCrashReports: () => boolean;
  readonly endSession: (status: "exited" | "crashed") => Promise<void>;
  /** After the computer woke. */
  readonly resume: () => Promise<void>;
  readonly track: UsageFacade["capture"];
  readonly setSnapshotSource: UsageFacade["setSnapshotSource"];
  /** Sends what was counted until now. */
  readonly endUsage: () => Promise<void>;
}

/** What the ways of reporting share. */
export interface ReportDesk {
  readonly config: TelemetryConfig;
  readonly sources: ReportSources;
  readonly policy: SentryPolicy;
  readonly usage: UsageFacade;
  readonly webTrace: WebStartupTrace;
  readonly reporter: () => Reporter | null;
  /** The last that the page told. */
  readonly page: { context: ReportContext | undefined; activity: readonly ActivityBreadcrumb[] | undefined };
  readonly runtimeVersion: () => Promise<string>;
  readonly health: (force: boolean) => Promise<HealthSnapshot | null>;
  readonly crash: Telemetry["crash"];
  readonly reportEvent: (
    report: MainReport,
    details?: Partial<MainReportContext>,
  ) => Promise<TelemetryResult>;
  /** The report that the person is writing; another one once they gave it up. */
  readonly draft: () => ReportDraft;
  readonly sendReport: (
    event: Event,
    allowed: () => boolean,
    parts?: ReportParts,
  ) => Promise<TelemetryResult>;
}

interface ReportParts {
  readonly attachments?: readonly Attachment[];
  /** Already being taken. */
  readonly health?: Promise<HealthSnapshot | null>;
  readonly delivery?: Delivery;
}

/** Reports under way belong to the very value that they began with, and a person is confirmed again and again. */
const keepEqual = <Value>(current: Value, next: Value): Value =>
  isDeepStrictEqual(current, next) ? current : next;

const DISABLED: TelemetryResult = { ok: false, error: "disabled" };

/** Reports nothing, for a run whose configuration is wrong. */
export function createDisabledTelemetry(): Telemetry {
  const refuse = async () => DISABLED;
  const nothing = async () => {};
  return {
    handle: refuse,
    reportHandled: refuse,
    crash: refuse,
    quitBound: refuse,
    capturePageEvent: () => DISABLED,
    reportInfo: async () => ({
      appVersion: "unknown",
      runtimeVersion: "unknown",
      os: "unknown",
      beta: false,
      sender: null,
      recentErrors: 0,
      isOff: true,
    }),
    reportContents: async () => null,
    reportPreview: async () => null,
    reportDiscard: () => {},
    setAccount: () => {},
    startNativeCrashReports: () => false,
    endSession: nothing,
    resume: nothing,
    endUsage: nothing,
    track: () => {},
    setSnapshotSource: () => {},
  };
}

export function createTelemetry(options: TelemetryOptions): Telemetry {
  const parsed = TelemetryConfigSchema.safeParse(options.config);
  return parsed.success ? openTelemetry(parsed.data, options) : createDisabledTelemetry();
}

function openTelemetry(config: TelemetryConfig, options: TelemetryOptions): Telemetry {
  const { env, client, bootstrap, sources, crashReporter, usageHost } = options;
  const { limiter, launch } = bootstrap;
  const page: ReportDesk["page"] = { context: undefined, activity: undefined };
  const reported = new WeakSet<object>();
  let reporter: Reporter | null = null;
  let nativeReports: NativeCrashReports | undefined;
  let hasPreflight = false;
  let draft: ReportDraft = {};

  const policy = createSentryPolicy({
    config,
    env,
    launch,
    limiter,
    client,
    redact: (text, email) => sources.redact(text, email ?? reporter?.email),
    redactBreadcrumb: (text) => sources.redact(text),
  });
  const isMeasuringAllowed = () => !policy.errorsOnly();
  const usage = createUsageFacade({
    host: usageHost,
    build: config,
    state: () => ({ launch: launch(), allowed: policy.policyAllows() && isMeasuringAllowed() }),
    reporter: () => reporter,
    traceConsent: () => policy.crashAllowed() && isMeasuringAllowed(),
  });
  const webTrace = createWebStartupTrace();
  const session = createSessionHolder(client);

  // Who is signed in

  const updateNativeReports = () => nativeReports?.update(policy.crashAllowed(), launch());

  const setLaunchContext = (next: LaunchContext) => {
    const valid = LaunchContextSchema.safeParse(next).data ?? null;
    bootstrap.setLaunch(keepEqual(launch(), valid));
    updateNativeReports();
    usage.sync();
    if (!hasPreflight && policy.reportAllowed()) {
      hasPreflight = true;
      void preflightSentry(client, policy.reportAllowed).catch(() => {});
    }
    if (valid && policy.crashAllowed()) {
      const { verifiedUserId } = valid;
      session.begin(
        verifiedUserId,
        () => policy.crashAllowed() && launch()?.verifiedUserId === verifiedUserId,
      );
    }
    return valid !== null;
  };

  const clearLaunchContext = () => {
    webTrace.clear();
    void session.end("exited").catch(() => {});
    bootstrap.setLaunch(null);
    reporter = null;
    usage.cleared(true);
    updateNativeReports();
  };

  // Reports

  const runtimeVersion = async (): Promise<string> =>
    (await settleWithin(sources.runtimeVersion(), null, RUNTIME_VERSION_MS)) ?? "unknown";
  const health = (force: boolean) => settleWithin(options.health(force), null, HEALTH_MS);

  const sendReport: ReportDesk["sendReport"] = async (event, allowed, parts = {}) => {
    if (!allowed() || config.dsn === undefined) return DISABLED;
    try {
      const isFeedback = event.type === "feedback";
      const snapshot = await (parts.health ?? health(isFeedback));
      if (!allowed()) return DISABLED;
      const shown = snapshot && (isFeedback ? scrubForReport(snapshot, desk) : { ...snapshot });
      const whole: Event = {
        ...event,
        ...(config.dist && { dist: config.dist }),
        ...(shown && { contexts: { ...event.contexts, health: shown } }),
      };
      const { attachments = [] } = parts;
      const fitting = isFeedback ? fitEvent(whole) : whole;
      const files = isFeedback ? [...attachments, timelineAttachment(fitting)] : attachments;
      const isAcknowledged = await client.sendSentryEvent(fitting, allowed, files, parts.delivery);
      return isAcknowledged ? { ok: true } : { ok: false, error: "failed" };
    } catch {
      return { ok: false, error: "failed" };
    }
  };
  /** Holds while the same person is signed in as when the report was made. */
  const allowedFor = (person: LaunchContext) => () => policy.crashAllowed() && launch() === person;

  const crash: Telemetry["crash"] = async (kind, process, stack) => {
    const person = launch();
    if (!person || !policy.crashAllowed()) return DISABLED;
    const { send, dropped } = limiter.admit(`${process}:${kind}:${stack ?? ""}`);
    if (!send) return { ok: true };
    const event = buildCrashEvent(
      { kind, process, stack, activity: page.activity, launch: person, dropped },
      {
        config,
        reporter,
        page: page.context,
        recentErrors: sources.appErrors(),
        runtimeVersion: await runtimeVersion(),
      },
    );
    return sendReport(event, allowedFor(person));
  };

  const reportEvent: ReportDesk["reportEvent"] = async (report, details = {}) => {
    const person = launch();
    if (!person || !policy.crashAllowed()) return DISABLED;
    const key = eventRateKey(report, hasLinuxTail(config, details), details);
    const { send, dropped } = limiter.admit(key);
    if (!send) return { ok: true };
    const parts = { report, launch: person, config, dropped, lookups: sources, details };
    // A process that is about to end cannot wait for a look at everything.
    const health = report.type === "quit_bound" ? Promise.resolve(null) : undefined;
    return sendReport(await buildMainEvent(parts), allowedFor(person), { ...(health && { health }) });
  };

  const reportHandled: Telemetry["reportHandled"] = async (error, context) => {
    const code = mainHandledCode(error, context);
    const causes = causeChain(error);
    if (code === undefined || causes.some((cause) => reported.has(cause))) return { ok: true };
    for (const cause of causes) reported.add(cause);
    const report = TelemetryRequestSchema.safeParse({
      type: "handled",
      site: context.site,
      code,
      state: null,
      ...handledDetailFields(error, context, config.home),
      ...(page.activity && { activity: page.activity }),
      context: handledPageContext(page.context, context.installDiagnostic),
    }).data;
    return report?.type === "handled" ? reportEvent(report, context) : { ok: false, error: "invalid" };
  };

  const desk: ReportDesk = {
    config,
    sources,
    policy,
    usage,
    webTrace,
    page,
    runtimeVersion,
    health,
    crash,
    reportEvent,
    sendReport,
    reporter: () => reporter,
    draft: () => draft,
  };
  return {
    handle: (request) => handleTelemetryRequest(desk, request),
    capturePageEvent(sent) {
      const event = readPageEvent(sent, config);
      if (!event) return { ok: false, error: "invalid" };
      client.captureForeignEvent(event);
      return { ok: true };
    },
    reportHandled,
    crash,
    quitBound: (details) => reportEvent({ type: "quit_bound", ...details }),
    reportInfo: async () => ({
      appVersion: config.version,
      runtimeVersion: await runtimeVersion(),
      os: config.platform,
      beta: config.beta,
      sender: reporter?.email ?? null,
      recentErrors: sources.appErrors().length,
      isOff: !policy.reportAllowed(),
    }),
    async reportPreview() {
      // A new report begins, also where the page of an earlier one ended without a word.
      delete draft.seen;
      return policy.reportAllowed() ? sources.preview() : null;
    },
    reportContents: (request) => readReportContents(desk, request),
    reportDiscard() {
      draft = {};
      sources.discard();
    },
    setAccount(confirmed) {
      if (!confirmed) return clearLaunchContext();
      const { account, name, telemetry, previousUserId } = confirmed;
      const { user_id: id, email, organization_id: org } = account;
      usage.confirm({ userId: id, telemetry }, previousUserId, () => {
        const isValid = setLaunchContext({ verifiedUserId: id, telemetry });
        reporter = isValid ? keepEqual(reporter, { id, email, org, name }) : null;
      });
    },
    startNativeCrashReports() {
      if (nativeReports) return false;
      nativeReports = startNativeCrashReports(crashReporter, config, policy.isOff());
      updateNativeReports();
      return nativeReports !== undefined;
    },
    async endSession(status) {
      webTrace.clear();
      await session.end(status).catch(() => {});
    },
    resume: usage.resume,
    track: usage.capture,
    setSnapshotSource: usage.setSnapshotSource,
    endUsage: usage.quit,
  };
}
