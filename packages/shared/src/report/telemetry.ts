import { z } from "zod";
import { RuntimeErrorCodeSchema } from "../runtime/protocol/error-codes";
import { ErrorShownRequestSchema, MomentRequestSchema, UsageRequestSchema } from "../usage/contract";
import { ActivityListSchema, VoiceFailureSchema } from "./activity";
import {
  DiagnosticRuntimeVersionSchema,
  StartActionSchema,
  StartSlotSchema,
  SyncStageSchema,
} from "./breadcrumbs";
import {
  HandledReportSchema,
  ReportContextSchema,
  ReportUsageSchema,
  RuntimeWarningSchema,
  SessionFailureReasonSchema,
} from "./contract";
import { RuntimeBreadcrumbListSchema } from "./refusals";

// All that the page tells about itself, checked by both halves. All objects are strict.

/** Characters of a line of the application's log. */
export const LOG_LINE_LIMIT = 4000;
/** Entries of a problem report's timeline. */
export const TIMELINE_LIMIT = 1000;
export const STARTUP_SPAN_LIMIT = 64;
export const MAX_STARTUP_MS = 3_600_000;
/** The longest message of a page's error, in UTF-8 bytes; a longer one is left out whole, never cut. */
export const RENDERER_MESSAGE_BYTES = 16 * 1024;

const textUpTo = (characters: number) => z.string().max(characters);
const CountSchema = z.int().min(0);
const CodeSchema = z.string().regex(/^[a-z][a-z0-9_]{0,63}$/);
const IdentifierSchema = textUpTo(128).min(1);

// Traces of how long the page's important steps take.

export const TraceOutcomeSchema = z.enum(["ok", "error", "cancelled"]);
export type TraceOutcome = z.infer<typeof TraceOutcomeSchema>;

export const StartupStageSchema = z.enum([
  ...SyncStageSchema.options,
  "token",
  "account",
  "sync_page",
  "indexeddb_write",
]);
export type StartupStage = z.infer<typeof StartupStageSchema>;

/** Milliseconds since the page began to load. */
const StartupOffsetSchema = z.int().min(0).max(MAX_STARTUP_MS);

export const StartupSpanSchema = z.strictObject({
  sync_stage: StartupStageSchema,
  outcome: TraceOutcomeSchema,
  start_ms: StartupOffsetSchema,
  end_ms: StartupOffsetSchema,
  row_count: CountSchema.optional(),
  byte_count: CountSchema.optional(),
});
export type StartupSpan = z.infer<typeof StartupSpanSchema>;

export const StartupTraceSchema = z.strictObject({
  elapsed_ms: StartupOffsetSchema,
  spans: z.array(StartupSpanSchema).max(STARTUP_SPAN_LIMIT),
});
export type StartupTrace = z.infer<typeof StartupTraceSchema>;

export const ChatTraceAttributesSchema = z.strictObject({
  outcome: TraceOutcomeSchema,
  /** Whether the history came from the local copy or from the Runtime. */
  source: z.enum(["copy", "network"]).optional(),
  message_count: CountSchema.optional(),
});
export type ChatTraceAttributes = z.infer<typeof ChatTraceAttributesSchema>;

/** One trace is a "start" and at most one end with the same id and path. */
const CriticalTraceSchema = z.strictObject({
  type: z.literal("critical_trace"),
  id: z.uuid(),
  path: z.enum(["desktop.chat.open", "desktop.message.reply", "web.startup"]),
  stage: z.enum(["start", "success", "error", "cancelled"]),
  attributes: ChatTraceAttributesSchema.optional(),
  startup: StartupTraceSchema.optional(),
});
export type CriticalTrace = z.infer<typeof CriticalTraceSchema>;

// Problem reports.

/** The chat from which the person reports. */
export const ReportChatSchema = z.strictObject({
  session_id: IdentifierSchema,
  state: textUpTo(32).nullable(),
  mode: textUpTo(32).nullable(),
  engine: textUpTo(64).nullable(),
  model: textUpTo(128).nullable(),
  /** The sessions that the chat started. */
  helpers: z.array(z.strictObject({ session_id: textUpTo(128), state: textUpTo(32) })).max(500),
  /** The newest events of its session. */
  events: z.array(z.unknown()).max(200),
  usage: ReportUsageSchema.optional(),
});
export type ReportChat = z.infer<typeof ReportChatSchema>;

/** What a session waits for. */
export const ReportWaitingSchema = z.strictObject({
  request_id: textUpTo(128),
  tool: textUpTo(128),
  kind: textUpTo(64).nullable(),
  /** Who asked: a hard limit or the AI app. */
  origin: z.enum(["limit", "engine"]).nullable(),
  paths: z.array(textUpTo(1024)).max(20),
});

export const ReportSessionSchema = z.strictObject({
  session_id: IdentifierSchema,
  parent_session_id: textUpTo(128).nullable(),
  state: textUpTo(32),
  mode: textUpTo(32),
  isolation: textUpTo(32).nullable(),
  harness: textUpTo(64),
  model: textUpTo(128).nullable(),
  waiting: ReportWaitingSchema.nullable(),
  usage: ReportUsageSchema.optional(),
});
export type ReportSession = z.infer<typeof ReportSessionSchema>;

const timelineEntry = <const Kind extends string>(kind: Kind) =>
  z.strictObject({ at: z.int().min(0), kind: z.literal(kind) });

/** What happened in the minutes before a problem report. */
export const TimelineEntrySchema = z.discriminatedUnion("kind", [
  timelineEntry("view").extend({ screen: textUpTo(40), session_id: IdentifierSchema.optional() }),
  timelineEntry("session").extend({
    session_id: IdentifierSchema,
    state: textUpTo(32),
    mode: textUpTo(32),
    /** The id of the permission request that it waits for. */
    waiting: textUpTo(128).nullable(),
  }),
  timelineEntry("chat").extend({
    session_id: IdentifierSchema,
    sending: CountSchema,
    queued: CountSchema,
    full: z.boolean(),
    failure: textUpTo(64).nullable(),
    recovered: textUpTo(16).nullable(),
  }),
  timelineEntry("failure").extend({
    action: StartActionSchema,
    tool: CodeSchema,
    file: StartSlotSchema.nullable(),
    code: CodeSchema,
    reason: CodeSchema.nullable(),
    runtime_version: DiagnosticRuntimeVersionSchema.optional(),
  }),
]);
export type TimelineEntry = z.infer<typeof TimelineEntrySchema>;

/** A problem report, or with `report_kind` a word of feedback. */
export const FeedbackRequestSchema = z.strictObject({
  type: z.literal("feedback"),
  report_kind: z.literal("feedback").optional(),
  runtime_code: RuntimeErrorCodeSchema.optional(),
  session_failure_reason: SessionFailureReasonSchema.optional(),
  voice_failure: VoiceFailureSchema.optional(),
  activity: ActivityListSchema.optional(),
  description: z.string().trim().min(1).max(4000),
  chat: ReportChatSchema.optional(),
  harnesses: z.array(z.unknown()).max(64).optional(),
  settings: z.record(textUpTo(64), z.unknown()).optional(),
  sessions: z.array(ReportSessionSchema).max(500).optional(),
  timeline: z.array(TimelineEntrySchema).max(TIMELINE_LIMIT).optional(),
  context: ReportContextSchema.optional(),
  breadcrumbs: RuntimeBreadcrumbListSchema.optional(),
});
export type FeedbackRequest = z.infer<typeof FeedbackRequestSchema>;

/** The files that a report consists of, without secrets. A picture is base64. */
export const ReportContentsSchema = z.array(
  z.strictObject({ name: z.string(), kind: z.enum(["text", "picture"]), content: z.string() }),
);
export type ReportContents = z.infer<typeof ReportContentsSchema>;

/** An uncaught error, a rejection that nobody handled, or a failure while drawing the page. */
export const CrashKindSchema = z.enum(["error", "unhandledrejection", "render"]);
export type CrashKind = z.infer<typeof CrashKindSchema>;

const CrashReportSchema = z.strictObject({
  type: z.literal("crash"),
  kind: CrashKindSchema,
  activity: ActivityListSchema.optional(),
  context: ReportContextSchema.optional(),
  stack: textUpTo(20_000).optional(),
});
export type CrashReport = z.infer<typeof CrashReportSchema>;

const AlphaChoiceSchema = z.enum(["stay", "move"]);

export const TelemetryRequestSchema = z.discriminatedUnion("type", [
  /** Consent to performance traces; with neither field it only reads where that stands. */
  z.strictObject({
    type: z.literal("trace_preference"),
    enabled: z.boolean().optional(),
    alpha_choice: AlphaChoiceSchema.optional(),
  }),
  /** The application is ready for use. */
  z.strictObject({ type: z.literal("critical_ready") }),
  CriticalTraceSchema,
  HandledReportSchema,
  CrashReportSchema,
  RuntimeWarningSchema,
  z.strictObject({ type: z.literal("limits_compile_failed"), code: z.literal("timeout") }),
  /** For the main process's own reports. */
  z.strictObject({
    type: z.literal("page"),
    context: ReportContextSchema,
    activity: ActivityListSchema.optional(),
  }),
  z.strictObject({ type: z.literal("log"), message: textUpTo(LOG_LINE_LIMIT).min(1) }),
  UsageRequestSchema,
  ErrorShownRequestSchema,
  MomentRequestSchema,
  FeedbackRequestSchema,
]);
export type TelemetryRequest = z.infer<typeof TelemetryRequestSchema>;

export const TelemetryResultSchema = z.discriminatedUnion("ok", [
  z.strictObject({
    ok: z.literal(true),
    /** Names a problem report towards the person. */
    reference: textUpTo(32).min(1).optional(),
    /** When the consent to traces ends; null while it has no end. */
    tracing_until: z.int().positive().nullish(),
    alpha_choice: AlphaChoiceSchema.nullish(),
    tracing_while_alpha: z.literal(true).optional(),
  }),
  z.strictObject({
    ok: z.literal(false),
    error: z.enum(["invalid", "disabled", "unavailable", "failed"]),
  }),
]);
export type TelemetryResult = z.infer<typeof TelemetryResultSchema>;
