import { z } from "zod";
import { type ResumeRefusalReason, ResumeRefusalReasonSchema } from "./enums";
import { type RuntimeErrorCode, RuntimeErrorCodeSchema } from "./error-codes";
import { RoutingCandidatesSchema } from "./harness";
import type { RefusedCall } from "./tools/define";

/** The error record of the whole app: whatever failed on the way to the Runtime or in it. */
export const RuntimeErrorDataSchema = z.object({
  code: RuntimeErrorCodeSchema,
  message: z.string(),
  /** Facts that belong to this one refusal. */
  details: z.record(z.string(), z.unknown()).optional(),
});
export type RuntimeErrorData = z.infer<typeof RuntimeErrorDataSchema>;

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
  { args, harnessAdapter: adapter }: Pick<RefusedCall, "args" | "harnessAdapter">,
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

/** The same for one that has no use left for now. */
export const RateLimitedHarnessSchema = z.object({
  harness: z.string(),
  reason: z.literal("rate_limited"),
  resets_at: z.number().nullable().optional(),
});

/** Whether work was refused because the person has not selected the AI app, by the refusal's details. */
export function isHarnessNotSelected(details: unknown): boolean {
  if (NamedModelRefusalSchema.safeParse(details).success) return true;
  const routing = RoutingCandidatesSchema.safeParse(details);
  return routing.success && routing.data.candidates.some(({ reason }) => reason === "not_selected");
}

type LaunchFailure =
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

interface RunnerFolderRefusal {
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

const RefusalErrorSchema = z.object({ data: RuntimeErrorDataSchema });

/** Whether the error carries a refusal that is no fault: nothing was reachable, or a limit of the person's own. */
export function isExpectedRefusal(error: unknown): boolean {
  const refusal = RefusalErrorSchema.safeParse(error).data?.data;
  if (refusal === undefined) return false;
  return OFFLINE_CODES.has(refusal.code) || USER_LIMIT_CODES.has(refusal.code) || isCwdMissing(refusal);
}
