import { z } from "zod";
import { scrubbedRefusalMessage } from "../../redaction/refusal";
import { redactText } from "../../redaction/report-redact";
import type { HandledContext } from "../../report/handled";
import { AttachmentCauseCodeSchema, AttachmentCopyFailureSchema } from "../../report/runtime-failure";
import { causeChain } from "../../values/cause-chain";
import {
  APP_UPDATED_FAILURE,
  isAppUpdatedError,
  RelayRefusalSchema,
  type RuntimeErrorData,
  RuntimeErrorDataSchema,
} from "../protocol/errors";
import {
  failedHttpAnswer,
  hasClientCode,
  isConnectionLost,
  isNotConnected,
  isTimeoutError,
  isTimeoutException,
  MCP_CLIENT_CODES,
} from "./connection-errors";
import type { ToolArguments } from "./history-provenance";

// What a failed call of the Runtime means, whatever raised the failure.

export const NO_ANSWER: RuntimeErrorData = {
  code: "runtime_unreachable",
  message: "The Runtime did not answer",
};

/** The JSON-RPC error with which the Runtime or the relay answered. A DOMException has a number, too, but no data. */
export function isProtocolError(failure: unknown): failure is Error & { readonly data: unknown } {
  return failure instanceof Error && "code" in failure && Number.isInteger(failure.code) && "data" in failure;
}

/** The refusal that the Runtime or the relay answered with. */
export function refusalOf(failure: unknown): RuntimeErrorData | undefined {
  return isProtocolError(failure) ? RuntimeErrorDataSchema.safeParse(failure.data).data : undefined;
}

/** What an operation fails with that was given up. */
export const abortError = (message: string): Error =>
  Object.assign(new Error(message), { name: "AbortError" });

export function isAbortError(failure: unknown): boolean {
  return failure instanceof Error && failure.name === "AbortError";
}

export function toRuntimeError(failure: unknown): RuntimeErrorData {
  if (isAppUpdatedError(failure)) return APP_UPDATED_FAILURE;
  if (isProtocolError(failure))
    return refusalOf(failure) ?? { code: "internal_error", message: failure.message };
  const httpStatus = failedHttpAnswer(failure)?.status;
  if (httpStatus === 401 || httpStatus === 403)
    return { code: "runtime_unreachable", message: "The Runtime rejected the client token" };
  const isUnanswered =
    httpStatus !== undefined ||
    isNotConnected(failure) ||
    failure instanceof TypeError ||
    isAbortError(failure) ||
    isTimeoutException(failure);
  return isUnanswered ? NO_ANSWER : { code: "internal_error", message: "The Runtime request failed" };
}

const TextContentSchema = z.array(z.object({ type: z.string(), text: z.string().optional() }));

/** The refusal in an error result: structured, passed on by the relay, or as the text of an older Runtime. */
export function runtimeErrorFromResult(result: {
  readonly structuredContent?: unknown;
  readonly content?: unknown;
}): RuntimeErrorData | undefined {
  const refusal =
    RuntimeErrorDataSchema.safeParse(result.structuredContent).data ??
    RelayRefusalSchema.safeParse(result.structuredContent).data?.error.data;
  if (refusal !== undefined) return refusal;
  for (const { type, text } of TextContentSchema.safeParse(result.content).data ?? []) {
    const written = type === "text" && text !== undefined ? refusalInText(text) : undefined;
    if (written !== undefined) return written;
  }
  return undefined;
}

function refusalInText(text: string): RuntimeErrorData | undefined {
  try {
    return RuntimeErrorDataSchema.safeParse(JSON.parse(text)).data;
  } catch {
    return undefined;
  }
}

/** Whether the way to the Runtime was gone, by the failure or anything that caused it. */
export function isOfflineError(failure: unknown): boolean {
  return causeChain(failure).some(
    (member) => (member instanceof TypeError && member.cause === undefined) || isConnectionLost(member),
  );
}

/** Whether sending the request failed in a way that a missing network does not explain by itself. */
export const isRequestFault = (failure: unknown): boolean =>
  (failure instanceof TypeError && failure.cause !== undefined) || isTimeoutException(failure);

/** Whether the failure is one of the road, not of the Runtime. */
export function isTransportFailure(failure: unknown): boolean {
  return (
    isOfflineError(failure) ||
    causeChain(failure).some((member) => isTimeoutError(member) || hasClientCode(member, "SEND_FAILED"))
  );
}

/**
 * What a report says about how the call failed. `isInternal` is set where nothing else than the road can explain an
 * unknown failure.
 */
export function classifyCallFailure(
  failure: unknown,
  isInternal: boolean,
  args: ToolArguments,
  withMessage: boolean,
): Pick<HandledContext, "failure" | "message"> {
  if (isProtocolError(failure)) {
    const refusal = refusalOf(failure);
    if (refusal === undefined) return { failure: { kind: "protocol" } };
    const kind = { failure: { kind: "runtime" as const, runtimeCode: refusal.code } };
    if (!withMessage) return kind;
    const message = redactText(refusal.message, "");
    return { ...kind, message: scrubbedRefusalMessage({ ...refusal, message }, args, true) };
  }
  if (failedHttpAnswer(failure) !== undefined) return { failure: { kind: "protocol" } };
  if (isTimeoutError(failure)) return { failure: { kind: "timeout" } };
  if (isNotConnected(failure) || hasClientCode(failure, "SEND_FAILED"))
    return { failure: { kind: "transport" } };
  if (hasClientCode(failure, ...MCP_CLIENT_CODES)) return { failure: { kind: "protocol" } };
  return isInternal ? { failure: { kind: "transport" } } : {};
}

/** Why the Runtime could not copy an attachment, where the refusal says so. */
export function attachmentFailureOf(
  failure: unknown,
): Pick<HandledContext, "causeCode" | "attachmentCopy"> | undefined {
  const { code, details } = refusalOf(failure) ?? {};
  const reason = details?.reason;
  if (code !== "invalid_params") return undefined;
  if (reason !== "attachment_source_unsafe" && reason !== "attachment_destination_unwritable")
    return undefined;
  const causeCode = AttachmentCauseCodeSchema.safeParse(details?.cause_code).data;
  if (causeCode === undefined) return undefined;
  const copy = { operation: details?.operation, errno: details?.errno };
  const attachmentCopy =
    causeCode === "unreadable" ? AttachmentCopyFailureSchema.safeParse(copy).data : undefined;
  return { causeCode, ...(attachmentCopy && { attachmentCopy }) };
}
