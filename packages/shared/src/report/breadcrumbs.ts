/*
 * Builds the zod schemas for the details of each kind of diagnostic breadcrumb, mostly with the
 * TypeScript type inferred from the schema, so both change together. Small value schemas for
 * identifiers, elapsed times and exit codes feed the activity objects, and a few word lists are
 * shared between several of them. Parsing refuses a value outside its set or range and neither
 * clamps nor maps it, so whoever fills in a breadcrumb must first round, bound or reduce it to
 * "other" where that word exists. Where an activity has several shapes, a union tells them apart
 * by their keys and literal words.
 */
import { z } from "zod";
import { DICTATION_RECORDING_SAMPLE_LIMIT } from "../dictation/contract";
import { DictationNativeStage, PhoneDictationFailureSchema } from "../dictation/failure";
import { EngineIdSchema } from "../records/product-fields";
import { TableSchema } from "../records/tables";

// What each category of breadcrumb may say: words of closed sets, identifiers and numbers, never a text that
// a person wrote, a path or a message. All objects here are strict.

const HOUR_MS = 3_600_000;

/** Seconds since the epoch, with a fraction. */
export const BreadcrumbTimeSchema = z.number().min(0);
/**
 * Keeps the fraction: 1500 becomes 1.5. Nothing is checked here, so a negative input gives a
 * number that `BreadcrumbTimeSchema` refuses.
 */
export const breadcrumbTime = (ms: number): number => ms / 1000;

/**
 * One to 128 characters, beginning with a letter. Spaces, slashes and colons do not fit, so
 * "record.list-2" passes while "2nd" or "a/b" fails.
 */
const Identifier = z.string().regex(/^[a-zA-Z][a-zA-Z0-9_.-]{0,127}$/);
/**
 * Both ends are allowed. 12.5 or 3,600,001 fails the whole object that holds it, so a measured
 * time has to be rounded and bounded before it gets here.
 */
const ElapsedMs = z.int().min(0).max(HOUR_MS);
/**
 * The range of an unsigned 32-bit number, wide enough for Windows codes such as 0xC0000005
 * (3,221,225,477). A code read as signed, such as -1, is refused.
 */
const ExitCode = z.int().min(0).max(0xffff_ffff);

/**
 * All three numbers are required and a tail must begin with "-" or "+": "1.4.0-beta.2" passes,
 * "v1.4.0" and "1.4" do not. The limit of 64 counts the tail too.
 */
export const DiagnosticRuntimeVersionSchema = z
  .string()
  .max(64)
  .regex(/^\d+\.\d+\.\d+(?:[-+][a-zA-Z0-9.+-]+)?$/);

/** The name of a screen's route. */
export const ScreenNameSchema = z.string().regex(/^[a-z][a-z-]{0,39}$/);

/** The files that a training, a teaching or a chat reads before it starts, in this order. */
export const FILE_SLOTS = [
  "global_instructions",
  "global_memory",
  "state",
  "project_instructions",
  "project_memory",
  "teaching",
] as const;
/** The folders that it looks up. */
export const FOLDER_SLOTS = ["global_folder", "project_folder"] as const;
/**
 * Spreads both lists, so a slot added to either is accepted here as well. The `as const` on the
 * lists keeps the words as literal types; without it the inferred type would widen to string.
 */
export const StartSlotSchema = z.enum([...FILE_SLOTS, ...FOLDER_SLOTS]);
export const StartActionSchema = z.enum(["training", "teaching", "chat"]);

/**
 * Stage and reason are checked separately, so every pairing of the two passes. A rule such as
 * "blocked" belonging to one stage only would have to be kept by the sender.
 */
export const CallFailureDataSchema = z.strictObject({
  stage: z.enum(["mic_open", "capture", "transcribe", "send", "playback"]),
  reason: z.enum(["blocked", "failed", "refused", "rejected"]),
});
export type CallFailureData = z.infer<typeof CallFailureDataSchema>;

/**
 * `UpdateFailureSchema` in contract.ts takes over these fields and makes them optional, so a field
 * or word added here is also accepted in reports of failed updates.
 */
export const UpdateInstallActivitySchema = z.strictObject({
  install_errno: z.enum(["EBUSY", "EPERM", "EACCES", "ENOENT", "ENOSPC", "other"]),
  install_error_class: z.enum(["Error", "TypeError", "ZodError", "other"]),
  install_origin: z.enum(["launch", "updater_event", "other"]),
});
export type UpdateInstallActivity = z.infer<typeof UpdateInstallActivitySchema>;

export const LocalHrefKindSchema = z.enum([
  "file_url",
  "drive",
  "absolute",
  "relative",
  "other_scheme",
  "other",
]);
export type LocalHrefKind = z.infer<typeof LocalHrefKindSchema>;

/** Why the main process did not open a path that stands in a chat. */
export const NativeLocalPathFailureSchema = z.strictObject({
  cwd_state: z.enum(["absent", "relative", "absolute"]),
  target_kind: z.enum(["file", "directory", "other", "unknown"]),
  open_outcome: z.enum([
    "invalid_request",
    "decode_failed",
    "no_base",
    "missing",
    "unsupported_target",
    "shell_failed",
  ]),
});
export type NativeLocalPathFailure = z.infer<typeof NativeLocalPathFailureSchema>;

/**
 * The last two shapes share the key `open_outcome` but no word of it. { open_outcome: "missing" }
 * alone therefore fails: the second shape also wants `cwd_state` and `target_kind`, and the third
 * does not know the word.
 */
export const LocalPathActivitySchema = z.union([
  z.strictObject({ href_kind: LocalHrefKindSchema, route: z.enum(["dropped", "desktop_only"]) }),
  NativeLocalPathFailureSchema,
  z.strictObject({ open_outcome: z.enum(["bad_reply", "ipc_failed"]) }),
]);
export type LocalPathActivity = z.infer<typeof LocalPathActivitySchema>;

/** Where a chat's views were looked for. */
export const ViewRootDiagnosticSchema = z.strictObject({
  root_kind: z.enum([
    "project_folder",
    "chat_folder",
    "session_worktree",
    "session_cwd",
    "continued_from_root",
  ]),
  isolation: z.enum(["shared", "worktree", "copy"]),
});
export type ViewRootDiagnostic = z.infer<typeof ViewRootDiagnosticSchema>;

/**
 * "not_found" stands in both shapes. Alone it matches the first; with `root_kind` and `isolation`
 * the first refuses the extra keys and the second takes it. Both root fields must come together,
 * and no other reason may carry them.
 */
export const ChatViewsActivitySchema = z.union([
  z.strictObject({
    reason: z.enum([
      "no_root:project",
      "no_root:chat",
      "no_root:tools",
      "no_root:status",
      "no_root:session",
      "no_root:isolation",
      "no_root:folder",
      "not_found",
      "root_removed",
      "revoked",
    ]),
  }),
  ViewRootDiagnosticSchema.extend({ reason: z.literal("not_found") }),
]);
export type ChatViewsActivity = z.infer<typeof ChatViewsActivitySchema>;

/**
 * `key` is optional for all actions and not tied to "change_setting", so the schema does not
 * notice when that action comes without one.
 */
export const UiActivitySchema = z.strictObject({
  action: z.enum([
    "send",
    "stop",
    "new_chat",
    "start_training",
    "start_teaching",
    "archive",
    "open_settings",
    "change_setting",
  ]),
  key: Identifier.optional(),
});
export type UiActivity = z.infer<typeof UiActivitySchema>;

/**
 * Unlike `ElapsedMs`, `duration_ms` takes fractions and has no upper limit, so a call longer than
 * an hour still fits.
 */
export const RuntimeActivitySchema = z.strictObject({
  tool: Identifier,
  code: Identifier,
  duration_ms: z.number().min(0).optional(),
  collection: TableSchema.optional(),
  /** The argument that was refused. */
  field: z.string().max(128).nullish(),
});

/** How the sign-in to an AI app ended. */
export const SignInEndSchema = z.enum([
  "cancelled",
  "reconnected",
  "owner_changed",
  "expired",
  "invalid_grant",
  "malformed_auth_code",
  "timeout",
  "exited",
  "not_run",
]);
export type SignInEnd = z.infer<typeof SignInEndSchema>;

/**
 * Neither number is tied to `end`: "exited" without an `exit_code` passes, so a reader must allow
 * for its absence.
 */
export const SignInActivitySchema = z.strictObject({
  engine: EngineIdSchema,
  end: SignInEndSchema,
  exit_code: ExitCode.optional(),
  elapsed_ms: ElapsedMs.optional(),
});

export const StreamStateSchema = z.enum(["opening", "ready", "reconnecting"]);
export type StreamState = z.infer<typeof StreamStateSchema>;

/** The stages in which the page first reads the Runtime's state. */
export const SyncStageSchema = z.enum([
  "startup_connection",
  "open_tools",
  "paint_cache",
  "harness_list",
  "subscription_ready",
  "record_list",
  "session_list",
  "focused_status",
  "focused_history",
]);
export type SyncStage = z.infer<typeof SyncStageSchema>;

/**
 * No field is optional, so a stage that is still "pending" also needs its elapsed time and whether
 * the cache was painted.
 */
export const SyncActivitySchema = z.strictObject({
  sync_stage: SyncStageSchema,
  stream_state: StreamStateSchema,
  stage_outcome: z.enum(["pending", "settled", "failed", "superseded"]),
  cache_painted: z.boolean(),
  elapsed_ms: ElapsedMs,
});

/**
 * Bounds `timer_late_ms` below. A later timer is refused along with its whole breadcrumb, so the
 * lateness must be cut to this value beforehand.
 */
export const MAX_BROWSER_COPY_TIMER_LATENESS_MS = HOUR_MS;

/** The names of the errors that the browser's own database raises. */
export const BrowserCopyErrorNameSchema = z.enum([
  "AbortError",
  "ConstraintError",
  "DataCloneError",
  "DataError",
  "InvalidAccessError",
  "InvalidStateError",
  "NotFoundError",
  "QuotaExceededError",
  "ReadOnlyError",
  "SecurityError",
  "TimeoutError",
  "TransactionInactiveError",
  "UnknownError",
  "VersionError",
  "Error",
]);

/** A fault of the copy of the records that a page in a plain browser keeps. */
export const BrowserCopyActivitySchema = z.strictObject({
  error_name: BrowserCopyErrorNameSchema,
  operation: z.enum(["open", "transaction", "enumerate_accounts", "delete_database"]).optional(),
  phase: z
    .enum([
      "operation_error",
      "blocked",
      "request_deadline",
      "transaction_abort",
      "transaction_deadline",
      "post_eviction_retry",
    ])
    .optional(),
  action: z
    .enum([
      "confirm",
      "maintenance",
      "wipe",
      "snapshot",
      "syncPage",
      "resetSync",
      "putRecord",
      "putStatus",
      "opened",
      "forgetSessions",
      "applyTruncation",
      "events",
      "putEvents",
      "message",
      "putMessages",
    ])
    .optional(),
  reason: z
    .enum([
      "invalid_account_metadata",
      "invalid_sync_row",
      "invalid_event",
      "invalid_message",
      "persistence_request_failed",
      "unexpected_failure",
    ])
    .optional(),
  collection: z.enum([...TableSchema.options, "sessions"]).optional(),
  issue: z.enum(["envelope", "unknown_collection", "key_mismatch", "value"]).optional(),
  timer_late_ms: z.int().min(0).max(MAX_BROWSER_COPY_TIMER_LATENESS_MS).optional(),
  page_hidden: z.boolean().optional(),
});

/** A training, a teaching or a chat that did not start. */
export const StartFailureActivitySchema = z.strictObject({
  action: StartActionSchema,
  tool: Identifier,
  file: StartSlotSchema.nullable(),
  code: Identifier,
  reason: Identifier.nullable(),
  runtime_version: DiagnosticRuntimeVersionSchema.optional(),
});

/**
 * Shared by `DictationFeedFailureSchema` and the failure shape of `DictationActivitySchema`; a
 * word added here widens both.
 */
const DictationFailureReasonSchema = z.enum(["blocked", "unavailable", "busy", "error", "rejected"]);

/** The signal that ended the dictation process. */
export const DictationSignalSchema = z.enum([
  "SIGHUP",
  "SIGINT",
  "SIGQUIT",
  "SIGILL",
  "SIGTRAP",
  "SIGABRT",
  "SIGBUS",
  "SIGFPE",
  "SIGKILL",
  "SIGSEGV",
  "SIGPIPE",
  "SIGALRM",
  "SIGTERM",
  "other",
]);

/**
 * The "feed" case of the union below, on its own. Whatever passes here passes there too, as long
 * as both use the same reasons.
 */
export const DictationFeedFailureSchema = z.strictObject({
  action: z.literal("feed"),
  reason: DictationFailureReasonSchema,
});

/**
 * "finish" has two shapes: with a failure reason it matches the second member, with "completed"
 * the fourth. `queued_samples` starts at 1, so a lag of nothing cannot be recorded. For the "exit"
 * stage both code and signal may be missing. The first member is the `data` part of the phone's
 * failure schema, so a change there reaches this union.
 */
export const DictationActivitySchema = z.union([
  PhoneDictationFailureSchema.shape.data,
  z.strictObject({
    action: z.enum(["feed", "finish", "admission", "capture-drain"]),
    reason: DictationFailureReasonSchema,
  }),
  z.strictObject({ action: z.literal("begin"), reason: z.literal("requested") }),
  z.strictObject({ action: z.literal("finish"), reason: z.literal("completed") }),
  z.strictObject({
    action: z.literal("brainstorm-feed-lag"),
    queued_samples: z.int().min(1).max(DICTATION_RECORDING_SAMPLE_LIMIT),
  }),
  z.strictObject({ stage: DictationNativeStage }),
  z.strictObject({
    stage: z.literal("exit"),
    exit_code: ExitCode.optional(),
    signal: DictationSignalSchema.optional(),
  }),
]);
export type DictationActivity = z.infer<typeof DictationActivitySchema>;
