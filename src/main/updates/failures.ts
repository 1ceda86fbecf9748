import type { UpdateStatus } from "@mivo/shared/bridge/contract";
import { type UpdateInstallActivity, UpdateInstallActivitySchema } from "@mivo/shared/report/breadcrumbs";
import type { UpdateFailure } from "@mivo/shared/report/contract";
import { errorClassName } from "@mivo/shared/report/stack";
import { causeChain } from "@mivo/shared/values/cause-chain";
import { fieldOf } from "@mivo/shared/values/field-of";

export type FailedStatus = Extract<UpdateStatus, { readonly state: "failed" }>;
export type UpdateStage = FailedStatus["stage"];

/** Connections that broke or could not be made: another try in one piece may get through. */
const NETWORK_ERROR_CODES = new Set([
  "EAI_AGAIN",
  "ECONNABORTED",
  "ECONNREFUSED",
  "ECONNRESET",
  "ENETDOWN",
  "ENETRESET",
  "ENETUNREACH",
  "EPIPE",
  "ETIMEDOUT",
  "ERR_CONNECTION_ABORTED",
  "ERR_CONNECTION_CLOSED",
  "ERR_CONNECTION_REFUSED",
  "ERR_CONNECTION_RESET",
  "ERR_CONNECTION_TIMED_OUT",
  "ERR_INTERNET_DISCONNECTED",
  "ERR_NETWORK_CHANGED",
  "ERR_TIMED_OUT",
]);

export const CHECKSUM_MISMATCH = "ERR_CHECKSUM_MISMATCH";

const SDK_CODE = /^[A-Z][A-Z0-9_]{0,63}$/;
const NETWORK_MESSAGE = /^net::(ERR_[A-Z0-9_]{1,60})$/;
const REFUSED_DOWNLOAD = /^Cannot download ".*", status (\d{3})(?=:|$)/;

/** What a report says of an update that could not be found, fetched or installed. */
export function classifyUpdateFailure(stage: UpdateStage, error: unknown): UpdateFailure {
  const code = codeOf(error);
  const status = httpStatusOf(error, code);
  return {
    stage: stage === "check" ? "metadata" : code === CHECKSUM_MISMATCH ? "checksum" : stage,
    ...(code !== undefined && { sdk_code: code }),
    ...(status !== undefined && { http_status: status }),
  };
}

export const isNetworkFailure = (error: unknown): boolean => NETWORK_ERROR_CODES.has(codeOf(error) ?? "");

export const isReplacedRelease = (error: unknown): boolean => httpStatusOf(error, codeOf(error)) === 404;

const messageOf = (error: unknown) => (error instanceof Error ? error.message : "");

function codeOf(error: unknown): string | undefined {
  const code = fieldOf(error, "code");
  if (typeof code === "string" && SDK_CODE.test(code)) return code;
  const message = messageOf(error);
  return NETWORK_MESSAGE.exec(message)?.[1] ?? (message === "Request timed out" ? "ETIMEDOUT" : undefined);
}

function httpStatusOf(error: unknown, code: string | undefined): number | undefined {
  const told = fieldOf(error, "statusCode");
  if (typeof told === "number" && Number.isInteger(told) && told >= 100 && told <= 599) return told;
  if (code === "ERR_UPDATER_CHANNEL_FILE_NOT_FOUND") return 404;
  const status = Number(REFUSED_DOWNLOAD.exec(messageOf(error))?.[1]);
  return status >= 100 && status <= 599 ? status : undefined;
}

const { install_errno: ErrnoSchema, install_error_class: ErrorClassSchema } =
  UpdateInstallActivitySchema.shape;

const INSTALL_CAUSES: Readonly<
  Record<UpdateInstallActivity["install_errno"], NonNullable<FailedStatus["cause"]>>
> = {
  EBUSY: "blocked",
  EPERM: "blocked",
  EACCES: "blocked",
  ENOENT: "missing",
  ENOSPC: "disk",
  other: "other",
};

/** How an installation failed, for the report and for the person. */
export function classifyInstallFailure(
  error: unknown,
  install_origin: UpdateInstallActivity["install_origin"],
  platform: NodeJS.Platform,
): { readonly activity: UpdateInstallActivity; readonly cause: NonNullable<FailedStatus["cause"]> } {
  const code = causeChain(error)
    .map((cause) => fieldOf(cause, "code"))
    .find((found) => typeof found === "string");
  const install_errno = ErrnoSchema.catch("other").parse(code);
  const install_error_class = ErrorClassSchema.catch("other").parse(errorClassName(error));
  const cause = INSTALL_CAUSES[install_errno];
  return {
    activity: { install_errno, install_error_class, install_origin },
    // Elsewhere the system's own installer has the file by then, and its codes mean other things.
    cause: platform === "win32" || cause === "disk" ? cause : "other",
  };
}
