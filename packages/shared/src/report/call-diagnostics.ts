import { z } from "zod";
import { clampTimingMs, MCP_READ_RUNTIME_STAGES, MCP_TIMING_CAP_MS } from "../runtime/protocol/enums";
import { McpCorrelationIdSchema, UUID_PATTERN } from "../runtime/protocol/ids";

const DurationSchema = z.int().min(0).max(MCP_TIMING_CAP_MS);
/** Milliseconds since the epoch. */
const TimeSchema = z.int().min(0);

/** How long a call waited that timed out. */
export const CallTimingSchema = z.strictObject({
  client_elapsed_ms: z.number().min(0),
  server_breakdown: z.literal("unknown"),
  timed_out_at_ms: TimeSchema.optional(),
  /** The JSON-RPC id of the call. */
  request_id: z.union([z.int().min(0), z.literal("unknown")]),
  correlation_id: McpCorrelationIdSchema.optional(),
});
export type CallTiming = z.infer<typeof CallTimingSchema>;

/** A record read that timed out after the computer woke, and how long a connection then took to come back. */
export const WakeRecordReadSchema = z.strictObject({
  correlation_id: McpCorrelationIdSchema.optional(),
  timed_out_at_ms: TimeSchema,
  client_elapsed_ms: DurationSchema,
  link_publication_ms: DurationSchema,
  link_publication: z.enum(["published", "unavailable"]),
});
export type WakeRecordRead = z.infer<typeof WakeRecordReadSchema>;

// What the Runtime logs about a call, found by its correlation id.

export const RECORD_READ_STAGE_MSG = "MCP record read stage";
export const SCHEDULE_CHECK_STAGE_MSG = "MCP schedule check stage";
export const SLOW_REQUEST_STAGES_MSG = "MCP slow request stages";

/** The stages of one slow request, counted from its receipt. */
export const SlowRequestStagesSchema = z.object({
  received_ms: z.literal(0),
  queued_at_ms: DurationSchema,
  handler_start_ms: DurationSchema.optional(),
  handler_end_ms: DurationSchema.optional(),
  response_written_ms: DurationSchema.optional(),
});

/** The stage at which a record read or a schedule check stalled. */
export const RuntimeRecordReadStageSchema = z.object({
  stage: z.enum(MCP_READ_RUNTIME_STAGES),
  elapsed_ms: DurationSchema,
});

/** Why no stage can be given: the log has no line for the request, or there is no log. */
export const ScheduleMissingBreakdownSchema = z.enum(["not_received", "log_unavailable"]);

/** The id under which the Runtime logs the request, or undefined where the two ids cannot name one. */
export async function correlationIdOf(sessionId: unknown, requestId: unknown): Promise<string | undefined> {
  if (!isUuid(sessionId)) return undefined;
  if (!isUuid(requestId) && !(Number.isSafeInteger(requestId) && Number(requestId) >= 0)) return undefined;
  const name = new TextEncoder().encode(JSON.stringify([sessionId, requestId]));
  const digest = new Uint8Array(await crypto.subtle.digest("SHA-256", name));
  return Array.from(digest.subarray(0, 16), (byte) => byte.toString(16).padStart(2, "0")).join("");
}

function isUuid(value: unknown): value is string {
  return typeof value === "string" && UUID_PATTERN.test(value);
}

/** What a Runtime caller can tell of the request that carried exactly this arguments object. */
export interface TracedCaller {
  requestId?(args: object): number | undefined;
  correlationId?(args: object): Promise<string | undefined>;
}

export async function callTimingOf(
  caller: TracedCaller,
  args: object,
  elapsedMs: number,
  timedOutAt: number,
): Promise<CallTiming> {
  const correlationId = await caller.correlationId?.(args);
  return {
    client_elapsed_ms: Math.max(0, elapsedMs),
    server_breakdown: "unknown",
    timed_out_at_ms: timedOutAt,
    request_id: caller.requestId?.(args) ?? "unknown",
    ...(correlationId !== undefined && { correlation_id: correlationId }),
  };
}

/** `replacement` is the caller after reconnecting, or null when no connection came back. */
export async function wakeRecordReadOf(
  caller: TracedCaller,
  args: object,
  startedAt: number,
  timedOutAt: number,
  replacement: object | null,
  now = Date.now(),
): Promise<WakeRecordRead> {
  const correlationId = await caller.correlationId?.(args);
  return {
    ...(correlationId !== undefined && { correlation_id: correlationId }),
    timed_out_at_ms: timedOutAt,
    client_elapsed_ms: clampTimingMs(timedOutAt - startedAt),
    link_publication_ms: clampTimingMs(now - timedOutAt),
    link_publication: replacement === null ? "unavailable" : "published",
  };
}
