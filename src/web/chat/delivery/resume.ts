import { reportHandledError } from "@mivo/shared/report/handled";
import { toRuntimeError } from "@mivo/shared/runtime/calling/call-failure";
import { isOpenSessionState } from "@mivo/shared/runtime/protocol/enums";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { resumeLimitsRefusal } from "../../limits/chat-gates";
import { currentRuntime } from "../../stores/current-runtime";
import { activeSessionOf } from "../../stores/records";
import { sessionState } from "../../stores/sessions";
import { pendingStop, setPendingStop } from "../../stores/stops";
import { recoverChatLineage } from "./continuation/lineage";
import { continuationBlocksWork } from "./continuation/rules";
import { restartInProjectFolder } from "./folder-restart";
import {
  CANCELLED_RESULT,
  CONTINUATION_PENDING,
  chatCommandFailed,
  chatIdOf,
  offlineFailure,
  type SendResult,
  sendSucceeded,
} from "./outcome";
import { withModeRecovery } from "./recovery";
import { resumeOptions } from "./session-options";
import { checkSessionWorkspace } from "./workspace";

/** Lets the chat's session take messages again. */
export async function resumeChat(id: string): Promise<SendResult> {
  return resume(chatIdOf(id), undefined);
}

/** The same for a chat whose start was stopped or cut short, and is wanted again: its first message goes out after all. */
export async function resumeStart(id: string, signal?: AbortSignal): Promise<SendResult> {
  return resume(chatIdOf(id), signal, { again: true });
}

/** Has a session that has ended take the message that goes to it, unless that is stopped. */
export const resumeForMessage = (chatId: string, session: string, signal: AbortSignal): Promise<SendResult> =>
  resume(chatId, signal, {}, session);

/** `ended`: the session that is to be resumed only where it has ended and the chat still goes on in it. */
async function resume(
  chatId: string,
  signal: AbortSignal | undefined,
  options: { readonly again?: true } = {},
  ended?: string,
): Promise<SendResult> {
  if (continuationBlocksWork(chatId)) return CONTINUATION_PENDING;
  const session = ended ?? activeSessionOf(chatId);
  const earlierStop = pendingStop(session);
  try {
    const stopFailure = await earlierStop?.outcome;
    if (stopFailure) return chatCommandFailed(chatId, stopFailure);
    const client = currentRuntime();
    if (!client) return offlineFailure(chatId);
    const refusal = (await checkSessionWorkspace(session)) ?? (await resumeLimitsRefusal(session, signal));
    if (refusal) return chatCommandFailed(chatId, refusal);

    const isStillEnded = () =>
      activeSessionOf(chatId) === session && !isOpenSessionState(sessionState(session) ?? "cancelled");
    const canDispatch = () => !signal?.aborted && (ended === undefined || isStillEnded());
    const args = { session_id: session, ...options, ...(await resumeOptions(session)) };
    const result = await withModeRecovery(
      chatId,
      (body) => client.call(sessionTools.resume, body, { ...(signal && { signal }), canDispatch }),
      args,
    );
    if (signal?.aborted) return CANCELLED_RESULT;
    if (!result.ok) {
      // The chat goes on in another session, where nothing has to be resumed for it.
      if (await recoverChatLineage(chatId, session, client, result.error)) return { ok: true };
      if (await restartInProjectFolder(chatId, session, client, result.error)) return { ok: true };
      // The session is open again, or the chat goes on in another: nothing had to be resumed.
      return result.dispatchSkipped ? { ok: true } : chatCommandFailed(chatId, result.error);
    }
    if (earlierStop && pendingStop(session) === earlierStop) setPendingStop(session, null);
    return sendSucceeded(chatId);
  } catch (error) {
    reportHandledError(error, { site: "chat.outgoing", sessionId: session });
    return chatCommandFailed(chatId, toRuntimeError(error));
  }
}
