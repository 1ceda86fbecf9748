import { isOpenSessionState, type SessionMode } from "@mivo/shared/runtime/protocol/enums";
import type { RuntimeErrorCode } from "@mivo/shared/runtime/protocol/error-codes";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { allowYolo } from "../../../runtime/folders";
import { currentRuntime } from "../../../stores/current-runtime";
import { applySessionStatus, getSessionStatus } from "../../../stores/sessions";

/** Refusals after which the session takes the mode with its next message. */
const MODE_NOT_LIVE_CODES: ReadonlySet<RuntimeErrorCode> = new Set<RuntimeErrorCode>([
  "invalid_state",
  "session_not_found",
  "login_required",
  "harness_error",
  "harness_timeout",
]);

/** Gives a session another mode at once, also while it works. "deferred": it cannot take one now. */
export async function setSessionMode(
  sessionId: string,
  mode: SessionMode,
): Promise<"applied" | "deferred" | "failed"> {
  // The Runtime reads this computer's rules anew for it.
  if (mode === "yolo") await allowYolo();
  const client = currentRuntime();
  const status = getSessionStatus(sessionId);
  if (!client || !status || !isOpenSessionState(status.state)) return "deferred";
  if (status.mode === mode) return "applied";
  const call = () => client.call(sessionTools.set_mode, { session_id: sessionId, mode });
  let result = await call();
  if (!result.ok && result.error.code === "yolo_not_allowed") {
    await allowYolo();
    result = await call();
  }
  if (!result.ok) return MODE_NOT_LIVE_CODES.has(result.error.code) ? "deferred" : "failed";
  const latest = getSessionStatus(sessionId);
  if (latest) applySessionStatus({ ...latest, mode });
  return "applied";
}
