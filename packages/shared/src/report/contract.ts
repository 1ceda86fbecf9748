import { z } from "zod";
import { AccountErrorCodeSchema } from "../account/contract";
import { DictationFailureSchema } from "../dictation/failure";
import { LOCALES } from "../i18n/locales";
import { ENGINE_IDS } from "../records/product-fields";
import { TABLES, TableSchema } from "../records/tables";
import {
  CopilotIdentityCheckSchema,
  ResumeRefusalReasonSchema,
  SessionStateSchema,
} from "../runtime/protocol/enums";
import { RuntimeErrorCodeSchema } from "../runtime/protocol/error-codes";
import { RoutingCandidateSchema } from "../runtime/protocol/harness";
import { SessionIdSchema } from "../runtime/protocol/ids";
import { SessionUsageShape } from "../runtime/protocol/session";
import { ActivityListSchema, DictationFeedBreadcrumbSchema } from "./activity";
import { ScreenNameSchema, UpdateInstallActivitySchema } from "./breadcrumbs";
import { CallTimingSchema, WakeRecordReadSchema } from "./call-diagnostics";
import { RuntimeBreadcrumbListSchema } from "./refusals";
import {
  AttachmentCauseCodeSchema,
  AttachmentCopyFailureSchema,
  PresenceHealthSchema,
  RecordReadErrorSchema,
  TransportCauseCodeSchema,
} from "./runtime-failure";

// What a report of a handled failure says: closed sets, numbers and scrubbed texts. All objects are strict.

const CountSchema = z.int().min(0);
const HttpStatusSchema = z.int().min(100).max(599);

/** Where the page stood when it reported. */
export const ReportContextSchema = z.strictObject({
  locale: z.enum(LOCALES),
  zoom: z.number().min(0.25).max(5),
  /** The name of the route, or "unknown". */
  screen: ScreenNameSchema,
  /** The record collections that the page has loaded. */
  loadedTables: z.array(TableSchema).max(TABLES.length).optional(),
  firstRunKnown: z.boolean().optional(),
  /** How the AI apps were found on this computer. */
  install_diagnostic: z.string().max(4096).optional(),
  /** Why the Runtime did not start, where the page shows that. */
  runtime_start_failure: z.string().max(4096).optional(),
});
export type ReportContext = z.infer<typeof ReportContextSchema>;

export const FailureKindSchema = z.enum(["schema", "runtime", "protocol", "transport", "timeout"]);
export type FailureKind = z.infer<typeof FailureKindSchema>;

/** The step of loading a view that ran past its deadline. */
export const FailureStageSchema = z.enum(["open", "iframe"]);

/** What a failed `send` carried. */
export const SendVariantSchema = z.enum(["message", "permission_reply", "question_reply"]);

/** A record that could not be saved because it had changed meanwhile. */
export const RecordConflictSchema = z.strictObject({
  collection: TableSchema,
  operation: z.enum(["save", "chat-binding", "result-seen", "first-message", "thread-read"]),
  expected_version: CountSchema,
  current_version: CountSchema.nullable(),
  outcome: z.enum(["failed", "exhausted", "binding-conflict"]),
  /** Where the merging and trying again ended. */
  exit: z
    .enum([
      "reset",
      "rejected-row",
      "write-refused",
      "binding-retry-limit",
      "read-failed",
      "read-refused",
      "invalid-chat",
      "binding-conflict",
      "continuation-unavailable",
      "continuation-unconfirmed",
      "invalid-merge",
      "exhausted",
    ])
    .optional(),
});
export type RecordConflict = z.infer<typeof RecordConflictSchema>;

export const SPAWN_ROUTING_LIMIT = 16;

/** The AI apps that the Runtime considered, in its order, when it found none for a session. */
export const SpawnRoutingReportSchema = z.strictObject({
  candidates: z
    .array(
      z.strictObject({ id: z.enum([...ENGINE_IDS, "other"]), reason: RoutingCandidateSchema.shape.reason }),
    )
    .max(SPAWN_ROUTING_LIMIT),
});
export type SpawnRoutingReport = z.infer<typeof SpawnRoutingReportSchema>;

export const MarketplaceFailureSchema = z.strictObject({
  marketplace_action: z.enum([
    "list",
    "detail",
    "version",
    "download",
    "submit",
    "status",
    "report",
    "connectors",
    "connector_avatar",
  ]),
  failure_stage: z.enum(["token", "fetch", "body", "decode", "schema"]),
  failure_kind: z.enum(["exception", "timeout", "invalid_response"]),
  http_status: HttpStatusSchema.optional(),
});
export type MarketplaceFailure = z.infer<typeof MarketplaceFailureSchema>;

export const UpdateFailureSchema = UpdateInstallActivitySchema.partial().extend({
  stage: z.enum(["metadata", "download", "checksum", "install"]),
  http_status: HttpStatusSchema.optional(),
  /** The update client's own error code. */
  sdk_code: z
    .string()
    .regex(/^[A-Z][A-Z0-9_]{0,63}$/)
    .optional(),
  /** 126 is not the installer's own: it says that the installer could not be run. */
  install_exit_code: z
    .union([
      z
        .int()
        .min(1)
        .max(255)
        .refine((code) => code !== 126),
      z.literal("unknown"),
    ])
    .optional(),
});
export type UpdateFailure = z.infer<typeof UpdateFailureSchema>;

/** The main process could not open its own connection to the Runtime. */
export const RuntimeOpenSchema = z.strictObject({
  stage: z.enum(["initialize", "subscribe_records", "other"]),
  generation: CountSchema,
  elapsed_ms: CountSchema,
  /** Counts sleeps and wakes: when the attempt began, and now. */
  captured_power_epoch: CountSchema,
  current_power_epoch: CountSchema,
  power_event_observed: z.boolean(),
});

export const RuntimeAdminActionSchema = z.enum(["project_candidates", "sessions"]);

const LocalConnectionGeneration = z.int().min(0).max(2_147_483_647);

/** A call of `runtime_admin` that timed out, and whether its connection had been replaced by then. */
export const RuntimeAdminTimeoutSchema = z.strictObject({
  action: z.enum([...RuntimeAdminActionSchema.options, "other"]),
  local_connection: z
    .strictObject({
      sent_generation: LocalConnectionGeneration,
      timeout_generation: LocalConnectionGeneration,
      replacement_seen: z.boolean(),
    })
    .optional(),
});
export type RuntimeAdminTimeout = z.infer<typeof RuntimeAdminTimeoutSchema>;

export const VAD_CAPTURE_BOUNDS = {
  queue_length: 16,
  oldest_queued_ms: 60_000,
  frames_scored: 1_000_000,
} as const;

/** Speech detection that fell behind the microphone. */
export const VadCaptureSchema = z.strictObject({
  cause: z.enum(["queue_backlog", "native_cancel", "scoring_failed"]),
  queue_length: z.int().min(0).max(VAD_CAPTURE_BOUNDS.queue_length),
  oldest_queued_ms: z.int().min(0).max(VAD_CAPTURE_BOUNDS.oldest_queued_ms),
  frames_scored: z.int().min(0).max(VAD_CAPTURE_BOUNDS.frames_scored),
});
export type VadCapture = z.infer<typeof VadCaptureSchema>;

/** An animated change of screen that the browser gave up. */
export const PageTransitionSchema = z.strictObject({
  /** The promise of the transition that failed. */
  promise: z.enum(["ready", "updateCallbackDone", "finished"]),
  error_name: z.enum([
    "Error",
    "TypeError",
    "RangeError",
    "AbortError",
    "InvalidStateError",
    "NotSupportedError",
    "TimeoutError",
    "unknown",
  ]),
  message: z.enum([
    "Transition was aborted because of invalid state. Animation start failed",
    "Transition was aborted because of invalid state. Document hidden",
    "unclassified",
  ]),
  visibility_state: z.enum(["visible", "hidden", "unknown"]),
  offline_view: z.boolean(),
});
export type PageTransition = z.infer<typeof PageTransitionSchema>;

/** The usage of a session in a problem report. */
export const ReportUsageSchema = z.strictObject(SessionUsageShape);

/** The family of AI apps that a failed call was about. */
export const HarnessAdapterSchema = z.enum([...ENGINE_IDS, "acp"]);

const ConnectionStateSchema = z.enum(["connected", "reconnecting", "closed", "unknown"]);

/** Where a failure was handled: "<area>.<action>", for a failed Runtime call "runtime.<tool>". */
const SiteSchema = z.string().regex(/^[a-z][a-zA-Z0-9_.-]{0,79}$/);

/** The class of an error; of a DOMException also its name, after a colon. */
export const ErrorClassSchema = z
  .string()
  .regex(/^[A-Za-z][A-Za-z0-9_]{0,39}(?::[A-Za-z][A-Za-z0-9_]{0,39})?$/);

const PATH_SEGMENT = "(?:[a-z][a-z0-9_]{0,39}|coworkerId|[#*])";

/** A place in a value that failed its schema: declared names, "#" in a list, "*" for everything else. */
const FieldPathSchema = z.string().regex(new RegExp(`^${PATH_SEGMENT}(?:\\.${PATH_SEGMENT}){0,11}$`));

/** A failure that was caught and dealt with. Which details belong to which site: `handled-detail.ts`. */
export const HandledReportSchema = z.strictObject({
  type: z.literal("handled"),
  harness_adapter: HarnessAdapterSchema.optional(),
  account_identity_check: CopilotIdentityCheckSchema.optional(),
  session_id: SessionIdSchema.optional(),
  site: SiteSchema,
  code: RuntimeErrorCodeSchema,
  /** The session's state at the time. */
  state: SessionStateSchema.nullable(),
  context: ReportContextSchema,
  stack: z.string().max(20_000).optional(),
  activity: ActivityListSchema.optional(),
  dictation_feed: DictationFeedBreadcrumbSchema.optional(),
  dictation_failure: DictationFailureSchema.optional(),
  vad_capture: VadCaptureSchema.optional(),
  page_transition: PageTransitionSchema.optional(),
  /** Scrubbed. */
  message: z.string().max(500).optional(),
  breadcrumbs: RuntimeBreadcrumbListSchema.optional(),
  kind: FailureKindSchema.optional(),
  stage: FailureStageSchema.optional(),
  send_variant: SendVariantSchema.optional(),
  call_timing: CallTimingSchema.optional(),
  wake_record_read: WakeRecordReadSchema.optional(),
  record_read_error: RecordReadErrorSchema.optional(),
  connection_state: ConnectionStateSchema.optional(),
  error_class: ErrorClassSchema.optional(),
  runtime_code: RuntimeErrorCodeSchema.optional(),
  cause_code: z.union([AttachmentCauseCodeSchema, TransportCauseCodeSchema]).optional(),
  attachment_copy: AttachmentCopyFailureSchema.optional(),
  resume_refusal_reason: ResumeRefusalReasonSchema.optional(),
  http_status: HttpStatusSchema.optional(),
  /** The account service's own code. */
  platform_code: AccountErrorCodeSchema.optional(),
  record_conflict: RecordConflictSchema.optional(),
  spawn_routing: SpawnRoutingReportSchema.optional(),
  marketplace_failure: MarketplaceFailureSchema.optional(),
  update_failure: UpdateFailureSchema.optional(),
  runtime_open: RuntimeOpenSchema.optional(),
  runtime_admin_timeout: RuntimeAdminTimeoutSchema.optional(),
  presence_health: PresenceHealthSchema.optional(),
  /** The fields that failed a schema. */
  paths: z.array(FieldPathSchema).max(8).optional(),
});
export type HandledReport = z.infer<typeof HandledReportSchema>;

/** A warning that the Runtime raised about an AI app. */
export const RuntimeWarningSchema = z.strictObject({
  type: z.literal("runtime_warning"),
  code: z.string().regex(/^[a-z][a-z0-9_]{0,63}$/),
  engine: z.enum(ENGINE_IDS),
  engine_version: z.string().min(1).max(64).nullable(),
});
export type RuntimeWarning = z.infer<typeof RuntimeWarningSchema>;

/** Why the session of a reported chat failed. */
export const SessionFailureReasonSchema = z.enum(["restart", "unknown"]);
