import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { isAtWork } from "@mivo/shared/runtime/session-work";
import { hasCurrentAppApi } from "../../stores/connection";
import { currentRuntime } from "../../stores/current-runtime";
import { activeSessionOf } from "../../stores/records";
import { sessionState } from "../../stores/sessions";
import { type HoldUp, holdUpMessages, pendingStop, setPendingStop } from "../../stores/stops";
import { nextRuntime } from "./attempt";
import { mutateChatContinuation } from "./continuation/cancel";
import { continuationBlocksWork } from "./continuation/rules";
import { chatCommandFailed, chatIdOf, offlineFailure, type SendResult, sendSucceeded } from "./outcome";

/** Stops a session; null when that worked. Whoever asks while a stop is under way shares its outcome. */
export function cancelSession(
  client: RuntimeCaller,
  sessionId: string,
  origin?: "person",
  waitingParentId?: string,
): HoldUp {
  const known = pendingStop(sessionId);
  if (known) return known;
  const args = {
    session_id: sessionId,
    ...(origin && hasCurrentAppApi() && { origin }),
    ...(waitingParentId !== undefined && { waiting_parent_id: waitingParentId }),
  };
  const requestStop = async (runtime: RuntimeCaller): HoldUp => {
    const result = await runtime.call(sessionTools.cancel, args);
    if (result.ok) return null;
    // After a restart the coworker may go on with what it had not begun.
    const next = result.error.code === "runtime_unreachable" ? await nextRuntime(runtime) : null;
    return next ? requestStop(next) : result.error;
  };
  // Only once the stop is known to what is on its way to the session.
  const outcome = Promise.resolve(client).then(requestStop);
  setPendingStop(sessionId, outcome);
  // What the person writes from now on is for the time after.
  holdUpMessages(chatIdOf(sessionId), outcome);
  return outcome;
}

/** Stops the chat's session, or another of its sessions. */
export async function stopChat(id: string, sessionId?: string, origin?: "person"): Promise<SendResult> {
  const chatId = chatIdOf(id);
  if (continuationBlocksWork(chatId)) {
    await mutateChatContinuation(chatId, "cancel");
    if (continuationBlocksWork(chatId))
      return { ok: false, error: { code: "session_busy", message: "Continuation cancellation is pending" } };
    // Only the move was under way, not a turn.
    if (!isAtWork(sessionState(sessionId ?? activeSessionOf(chatId)))) return sendSucceeded(chatId);
  }
  const client = currentRuntime();
  if (!client) return offlineFailure(chatId);
  const error = await cancelSession(client, sessionId ?? activeSessionOf(chatId), origin);
  return error ? chatCommandFailed(chatId, error) : sendSucceeded(chatId);
}

export interface HelperSession {
  readonly sessionId: string;
  /** The session that waits for it. */
  readonly parentId: string;
}

export async function stopHelpers(id: string, helpers: readonly HelperSession[]): Promise<SendResult> {
  const client = currentRuntime();
  if (!client) return offlineFailure(id);
  const errors = await Promise.all(
    helpers.map(({ sessionId, parentId }) => cancelSession(client, sessionId, "person", parentId)),
  );
  const error = errors.find((outcome) => outcome !== null);
  return error ? chatCommandFailed(id, error) : sendSucceeded(id);
}
