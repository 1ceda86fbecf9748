import type { RuntimeCaller, ToolRequestOptions } from "@mivo/shared/runtime/calling/call";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { LIMITS_NOT_COMPILED, limitTools } from "@mivo/shared/runtime/protocol/tools/limits";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";

/** Puts the hard limits of a chat into force for its session; "pending" asks to try again later. */
export async function applyLimitPolicy(
  sessionId: string,
  caller: RuntimeCaller | null,
  options: ToolRequestOptions = {},
): Promise<"verified" | "failed" | "pending"> {
  if (caller === null || options.signal?.aborted) return "failed";
  const args = { session_id: sessionId };
  const reply = await caller.call(limitTools.apply_limit_policy, args, options);
  if (!reply.ok) return "failed";
  const { status, error } = reply.data;
  return status === "failed" && error === LIMITS_NOT_COMPILED ? "pending" : status;
}

/** The status of a session whose limits are to be restored. Fails where there is none. */
export async function requireSessionStatus(caller: RuntimeCaller, sessionId: string): Promise<SessionStatus> {
  const reply = await caller.call(sessionTools.status, { session_id: sessionId });
  if (!reply.ok) throw new Error("The chat's limits cannot be restored without its session");
  return reply.data;
}
