import { z } from "zod";
import { fieldOf } from "../../values/field-of";
import { OFFLINE_CODES } from "../protocol/errors";
import type { ToolTraits } from "../protocol/tools/define";

// How a call of the Runtime failed on its way. The MCP client's own errors carry a text as `code`, the Runtime's
// refusals a number.

/** The codes of the errors that MCP clients raise themselves. */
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
type McpClientCode = (typeof MCP_CLIENT_CODES)[number];

/** An error of the MCP client's own. */
export const clientError = (code: McpClientCode, message: string): Error =>
  Object.assign(new Error(message), { name: "SdkError", code });

const JSON_RPC_INTERNAL_ERROR = -32603;

/** What the MCP client makes of a refusal. */
export const protocolError = (message: string, data: unknown, code = JSON_RPC_INTERNAL_ERROR): Error =>
  Object.assign(new Error(message), { name: "ProtocolError", code, data });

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

/** Whether a record could not be read because the connection to the Runtime went away. */
export function isLostRecordConnection(
  tool: Pick<ToolTraits, "readsRecord">,
  caller: ConnectionWatch,
  lost: boolean,
  error: unknown,
): boolean {
  return (
    tool.readsRecord === true &&
    (lost || caller.connectionState?.() === "closed") &&
    hasClientCode(error, "CONNECTION_CLOSED")
  );
}

/** Whether the error says that the way to the Runtime, or the network, is gone. */
export function isConnectionLost(error: unknown): boolean {
  if (hasClientCode(error, "CONNECTION_CLOSED", "NOT_CONNECTED")) return true;
  const code = fieldOf(error, "code");
  return typeof code === "string" && OFFLINE_CODES.has(code);
}
