import { z } from "zod";
import { type ResumeRefusalReason, ResumeRefusalReasonSchema } from "./enums";
import { type RuntimeErrorCode, RuntimeErrorCodeSchema, RuntimeErrorNameSchema } from "./error-codes";
import { RoutingCandidatesSchema } from "./tools";

/** The error record of the whole app: whatever failed on the way to the Runtime or in it. */
export const RuntimeErrorDataSchema = z.object({
  code: RuntimeErrorCodeSchema,
  message: z.string(),
  /** Facts that belong to this one refusal. */
  details: z.record(z.string(), z.unknown()).optional(),
});
export type RuntimeErrorData = z.infer<typeof RuntimeErrorDataSchema>;

/** The JSON-RPC error with which the Runtime's MCP server refuses a call. */
export const RuntimeRefusalSchema = z.object({
  code: z.int(),
  message: z.string(),
  data: RuntimeErrorDataSchema.extend({ code: RuntimeErrorNameSchema }),
});
export type RuntimeRefusal = z.infer<typeof RuntimeRefusalSchema>;

/** A refused tool result as the relay passes it on. */
export const RelayRefusalSchema = z.object({ error: z.object({ data: RuntimeErrorDataSchema }) });

/** Answers a call that failed because the app was updated underneath the page. */
export const APP_UPDATED_FAILURE: Readonly<RuntimeErrorData> = Object.freeze({
  code: "runtime_unreachable",
  message: "Mivo was updated",
});

/** Raised when a part of the page that loads on demand went away with an update. */
export class MivoUpdatedError extends Error {
  override readonly name = "MivoUpdatedError";
  readonly code = "app_updated";

  constructor(loadFailure?: unknown) {
    super(APP_UPDATED_FAILURE.message, { cause: loadFailure });
  }
}

export function isAppUpdatedError(error: unknown): error is MivoUpdatedError {
  return error instanceof MivoUpdatedError;
}

/** Errors that mean a lost connection: expected, and never reported. */
export const OFFLINE_CODES: ReadonlySet<string> = new Set([
  "runtime_unreachable",
  "runner_offline",
  "ECONNREFUSED",
  "ECONNRESET",
  "ENETUNREACH",
  "EHOSTUNREACH",
  "ENOTFOUND",
  "EAI_AGAIN",
  "EPIPE",
  "UND_ERR_SOCKET",
  "UND_ERR_CONNECT_TIMEOUT",
]);

/** Refusals by a limit of the person's own setup: expected, and never reported. */
export const USER_LIMIT_CODES: ReadonlySet<string> = new Set<RuntimeErrorCode>([
  "yolo_not_allowed",
  "cwd_not_allowed",
  "out_of_resources",
  "login_required",
  "images_not_supported",
  "relay_rate_limited",
]);

/** The tools that only read, so that a call whose connection was lost may be sent a second time. */
export const RETRYABLE_READS: ReadonlySet<string> = new Set([
  "records_get",
  "records_list",
  "state_list",
  "events",
  "read_message",
]);

export function isRetryableRead(tool: string): boolean {
  return RETRYABLE_READS.has(tool);
}

/** The refusals after which it is unknown whether a message that went through the relay was accepted. */
export const RELAY_RETRY_CODES: ReadonlySet<string> = new Set<RuntimeErrorCode>([
  "runtime_unreachable",
  "delivery_uncertain",
]);

export function isRelayRetryCode(code: string): boolean {
  return RELAY_RETRY_CODES.has(code);
}

/** Answers every Runtime call while the page shows its local copy of the records. */
export function readOnlyRefusal(isReadOnly: boolean): { ok: false; error: RuntimeErrorData } | null {
  if (!isReadOnly) return null;
  return { ok: false, error: { code: "runtime_unreachable", message: "The Runtime is unreachable" } };
}

// What the Runtime says about single refusals.

export function resumeRefusalReason(error: RuntimeErrorData): ResumeRefusalReason | undefined {
  if (error.code !== "forbidden") return undefined;
  return ResumeRefusalReasonSchema.safeParse(error.details?.reason).data;
}

/** Refusals that concern the owner of a session; whoever asked to resume deals with them. */
export function isOwnershipRefusal(reason: ResumeRefusalReason | undefined): boolean {
  return (
    reason === "app_account_mismatch" ||
    reason === "app_ownership_unavailable" ||
    reason === "scratch_ownership_unavailable"
  );
}

/** The Runtime put off looking for AI apps because the computer is short of memory. */
export function isDiscoveryDelayed(error: RuntimeErrorData): boolean {
  return error.details?.discovery_delay === "memory_pressure";
}

export function isCwdMissing(error: RuntimeErrorData): boolean {
  return error.code === "invalid_params" && error.details?.reason === "cwd_missing";
}

/** The AI app's list of models is still being prepared. */
export function isCatalogWarming(error: RuntimeErrorData | undefined): boolean {
  return error?.code === "invalid_state" && error.details?.reason === "catalog_warming";
}

/** The installed OpenCode is too old for the Runtime. */
export function isOpencodeUpdateRequired({ code, details }: RuntimeErrorData): boolean {
  return (
    code === "harness_not_installed" &&
    details?.reason === "opencode_update_required" &&
    typeof details.harness === "string"
  );
}

/** Refusals of `list_supported_models` that are normal while an AI app gets ready; they are not reported. */
export function isExpectedModelRefusal(
  error: RuntimeErrorData,
  adapter: string | undefined,
  args: Readonly<Record<string, unknown>>,
): boolean {
  const isAboutHarness = typeof args.harness === "string" && error.details?.harness === args.harness;
  if (isDiscoveryDelayed(error)) return true;
  if (isOpencodeUpdateRequired(error)) {
    return isAboutHarness && (adapter === undefined || adapter === "opencode");
  }
  if (!isCatalogWarming(error)) return false;
  if (adapter === undefined) return isAboutHarness && typeof args.session_id === "string";
  return adapter === "antigravity";
}

/** Details of a `no_harness_available` refusal that names the one AI app asked for. */
export const NamedModelRefusalSchema = z.object({ harness: z.string(), reason: z.never().optional() });

/** Whether work was refused because the person has not selected the AI app, by the refusal's details. */
export function isHarnessNotSelected(details: unknown): boolean {
  if (NamedModelRefusalSchema.safeParse(details).success) return true;
  const routing = RoutingCandidatesSchema.safeParse(details);
  return routing.success && routing.data.candidates.some(({ reason }) => reason === "not_selected");
}

export type LaunchFailure =
  | { ok: false; kind: "folder"; error: "unavailable"; reason: "cwd_missing" }
  | { ok: false; kind: "runtime"; error: RuntimeErrorData };

export function launchFailure(error: RuntimeErrorData): LaunchFailure {
  return isCwdMissing(error)
    ? { ok: false, kind: "folder", error: "unavailable", reason: "cwd_missing" }
    : { ok: false, kind: "runtime", error };
}

/** The message keys for what the computer ran out of. */
export const OUT_OF_RESOURCES_TEXTS = {
  disk: { title: "errors.outOfResources.disk.title", body: "errors.outOfResources.disk.body" },
  memory: { title: "errors.outOfResources.memory.title", body: "errors.outOfResources.memory.body" },
} as const;

/** What the computer ran out of, by the reason why the Runtime cannot be reached. */
export function outOfResourcesKind(reason: string): keyof typeof OUT_OF_RESOURCES_TEXTS | undefined {
  if (reason === "out_of_resources.disk") return "disk";
  if (reason === "out_of_resources.memory") return "memory";
  return undefined;
}

/** Details of a working folder that was refused on another computer. */
export const RunnerFolderEvidenceSchema = z.object({
  /** The name of that computer. */
  host: z.string().min(1),
  cwd_refusal: z.strictObject({
    folder: z.string().min(1).max(4096),
    kind: z.enum(["missing", "not_allowed"]),
  }),
});

const RUNNER_FOLDER_REFUSALS = {
  missing: { code: "invalid_params", body: "errors.command.runner_cwd_missing.body" },
  not_allowed: { code: "cwd_not_allowed", body: "errors.command.runner_cwd_not_allowed.body" },
} as const satisfies Record<string, { code: RuntimeErrorCode; body: string }>;

export interface RunnerFolderRefusal {
  readonly folder: string;
  readonly computer: string;
  /** The message key, with the placeholders `{folder}` and `{computer}`. */
  readonly body: (typeof RUNNER_FOLDER_REFUSALS)[keyof typeof RUNNER_FOLDER_REFUSALS]["body"];
}

/** Which folder another computer refused, or null where the refusal carries no proof of that. */
export function runnerFolderRefusal(error: RuntimeErrorData | string): RunnerFolderRefusal | null {
  if (typeof error === "string") return null;
  const evidence = RunnerFolderEvidenceSchema.safeParse(error.details);
  if (!evidence.success) return null;
  const { host, cwd_refusal } = evidence.data;
  const { code, body } = RUNNER_FOLDER_REFUSALS[cwd_refusal.kind];
  return error.code === code ? { folder: cwd_refusal.folder, computer: host, body } : null;
}

// How a call failed on its way. The MCP client's errors are told by their codes, so that this file needs no
// client: its own errors carry a text as `code`, the Runtime's refusals a number.

/** The codes of the errors that the MCP client raises itself. */
export const MCP_CLIENT_CODES = [
  "NOT_CONNECTED",
  "ALREADY_CONNECTED",
  "NOT_INITIALIZED",
  "CAPABILITY_NOT_SUPPORTED",
  "REQUEST_TIMEOUT",
  "CONNECTION_CLOSED",
  "SEND_FAILED",
  "INVALID_RESULT",
  "UNSUPPORTED_RESULT_TYPE",
  "INPUT_REQUIRED_ROUNDS_EXCEEDED",
  "LIST_PAGINATION_EXCEEDED",
  "METHOD_NOT_SUPPORTED_BY_PROTOCOL_VERSION",
  "ERA_NEGOTIATION_FAILED",
  "CLIENT_HTTP_NOT_IMPLEMENTED",
  "CLIENT_HTTP_AUTHENTICATION",
  "CLIENT_HTTP_FORBIDDEN",
  "CLIENT_HTTP_UNEXPECTED_CONTENT",
  "CLIENT_HTTP_FAILED_TO_OPEN_STREAM",
  "CLIENT_HTTP_FAILED_TO_TERMINATE_SESSION",
] as const;
export type McpClientCode = (typeof MCP_CLIENT_CODES)[number];

export function hasClientCode(error: unknown, ...codes: readonly McpClientCode[]): boolean {
  return error instanceof Error && "code" in error && codes.some((code) => code === error.code);
}

export function isNotConnected(error: unknown): boolean {
  return (
    (error instanceof Error && error.message === "Not connected") ||
    hasClientCode(error, "CONNECTION_CLOSED", "NOT_CONNECTED")
  );
}

export function isTimeoutError(error: unknown): boolean {
  return hasClientCode(error, "REQUEST_TIMEOUT") || isTimeoutException(error);
}

/** What an abort signal gives as its reason when its time has run out. */
export function isTimeoutException(reason: unknown): boolean {
  return reason instanceof Error && reason.name === "TimeoutError";
}

/** Whether somebody ended the call, rather than its time having run out. */
export function abortedByCaller(signal: AbortSignal | undefined): boolean {
  return signal?.aborted === true && !isTimeoutException(signal.reason);
}

const HttpErrorSchema = z.object({
  code: z.string(),
  data: z.object({ status: z.int(), text: z.string().nullish() }),
});

/** What the HTTP exchange ended with, where it was no success. */
export const failedHttpAnswer = (error: unknown) => HttpErrorSchema.safeParse(error).data?.data;

/** Whether the HTTP exchange itself says that no Runtime stands behind the address. */
export function isRuntimeUnavailableHttp(error: unknown): boolean {
  const answer = failedHttpAnswer(error);
  if (answer === undefined) return false;
  return [502, 503, 504].includes(answer.status) || answer.text?.includes("runtime_unreachable") === true;
}

/** What a Runtime caller tells of the connection behind it. */
export interface ConnectionWatch {
  /** Changes whenever the connection is retired or replaced. */
  connectionEpoch?(): number;
  connectionState?(): "connected" | "reconnecting" | "closed";
  /** True for a connection through the relay. */
  readonly retryRelayInterruption?: boolean;
}

export interface ConnectionLossTracker {
  /** Whether the connection was lost since the tracker was made. */
  lost(): boolean;
  timedOutAfterLoss(error: unknown): boolean;
}

export function connectionLossTracker(caller: ConnectionWatch | undefined): ConnectionLossTracker {
  const epoch = caller?.connectionEpoch?.();
  const lost = () => caller?.connectionEpoch?.() !== epoch || caller?.connectionState?.() === "reconnecting";
  return { lost, timedOutAfterLoss: (error) => isTimeoutError(error) && lost() };
}

/** Whether a record could not be read because the direct connection to the Runtime went away. */
export function isLostRecordConnection(
  tool: string,
  caller: ConnectionWatch,
  lost: boolean,
  error: unknown,
): boolean {
  return (
    tool === "records_get" &&
    caller.retryRelayInterruption !== true &&
    (lost || caller.connectionState?.() === "closed") &&
    hasClientCode(error, "CONNECTION_CLOSED")
  );
}

/** The failure, its cause, that one's cause, and so on. */
export function causeChain(failure: unknown): readonly object[] {
  const chain: object[] = [];
  let next = failure;
  while (typeof next === "object" && next !== null && !chain.includes(next)) {
    chain.push(next);
    next = "cause" in next ? next.cause : undefined;
  }
  return chain;
}

/** Whether the error says that the way to the Runtime, or the network, is gone. */
export function isConnectionLost(error: unknown): boolean {
  if (hasClientCode(error, "CONNECTION_CLOSED", "NOT_CONNECTED")) return true;
  const code = typeof error === "object" && error !== null && "code" in error ? error.code : undefined;
  return typeof code === "string" && OFFLINE_CODES.has(code);
}

const RefusalErrorSchema = z.object({ data: RuntimeErrorDataSchema });

/** Whether the error carries a refusal that is no fault: nothing was reachable, or a limit of the person's own. */
export function isExpectedRefusal(error: unknown): boolean {
  const refusal = RefusalErrorSchema.safeParse(error).data?.data;
  if (refusal === undefined) return false;
  return OFFLINE_CODES.has(refusal.code) || USER_LIMIT_CODES.has(refusal.code) || isCwdMissing(refusal);
}

// What a report says about a failed call.

/** Why the Runtime refused to copy the source file of an attachment. */
export const AttachmentCauseCodeSchema = z.enum([
  "bytes_changed",
  "identity_mismatch",
  "not_regular",
  "outside_attachment_root",
  "not_private",
  "reparse_point",
  "unreadable",
]);

/** The step at which the copy of an unreadable attachment failed. */
export const AttachmentCopyFailureSchema = z.strictObject({
  operation: z.enum([
    "pin_source",
    "pin_target",
    "open_source",
    "stat_source",
    "create_target",
    "pin_created_target",
    "stat_target",
    "read_source",
    "write_target",
    "chmod_target",
    "close_source",
    "close_target",
  ]),
  errno: z.string().regex(/^(?:[A-Z][A-Z0-9_]{0,63}|unknown)$/),
});

/** The cause of a transport failure. */
export const TransportCauseCodeSchema = z.enum([
  "ECONNRESET",
  "ECONNREFUSED",
  "ECONNABORTED",
  "EPIPE",
  "ETIMEDOUT",
  "EHOSTUNREACH",
  "ENETUNREACH",
  "UND_ERR_SOCKET",
  "UND_ERR_CLOSED",
  "UND_ERR_CONNECT_TIMEOUT",
  "UND_ERR_HEADERS_TIMEOUT",
  "UND_ERR_BODY_TIMEOUT",
  "other",
]);

/** What failed when `records_get` ended in `internal_error`. */
export const RecordReadErrorSchema = z.strictObject({
  error_class: z.enum([
    "SdkError",
    "ProtocolError",
    "SdkHttpError",
    "Error",
    "TypeError",
    "DOMException",
    "ZodError",
    "other",
  ]),
  sdk_code: z.enum(MCP_CLIENT_CODES).optional(),
  rpc_code: z.int32().optional(),
});

export const PRESENCE_HEALTH_MAX_MS = 3_600_000;
const PresenceDurationSchema = z.int().min(0).max(PRESENCE_HEALTH_MAX_MS);

/** How the attempts to tell the Runtime of the desktop's presence failed. */
export const PresenceHealthSchema = z.strictObject({
  first_attempt: z.enum(["timeout", "transport"]),
  retried: z.boolean(),
  first_elapsed_ms: PresenceDurationSchema,
  second_elapsed_ms: PresenceDurationSchema.optional(),
  deadline_late_ms: PresenceDurationSchema,
  retry_wait_late_ms: PresenceDurationSchema.optional(),
});
