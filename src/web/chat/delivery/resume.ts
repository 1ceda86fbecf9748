import { reportHandledError } from "@mivo/shared/report/handled";
import { toRuntimeError } from "@mivo/shared/runtime/calling/call-failure";
import { isOpenSessionState } from "@mivo/shared/runtime/protocol/enums";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { resumeLimitsRefusal } from "../../limits/chat-gates";
import { currentRuntime } from "../../stores/current-runtime";
import { type LaunchEntry, launchOnce } from "../../stores/launches";
import { activeSessionOf } from "../../stores/records";
import { sessionState } from "../../stores/sessions";
import { childStop, pendingStop, setPendingStop, stopSignal } from "../../stores/stops";
import { recoverChatLineage } from "./continuation/lineage";
import { continuationBlocksWork } from "./continuation/rules";
import { restartInProjectFolder } from "./folder-restart";
import {
  CANCELLED_RESULT,
  CONTINUATION_PENDING,
  chatCommandFailed,
  chatIdOf,
  EXPLICIT_STOP_ERROR,
  offlineFailure,
  type SendResult,
  sendSucceeded,
  stopOutcome,
} from "./outcome";
import { withModeRecovery } from "./recovery";
import { resumeOptions } from "./session-options";
import { lastEventAt, refreshSessionStatus } from "./status-check";
import { checkSessionWorkspace } from "./workspace";

/** The message for which an ended session is resumed. */
interface ResumeFor {
  /** The session that it goes to. */
  readonly target: string;
  /** Its place in the chat's send queue. */
  readonly id: number;
}

/** Lets the chat's session take messages again. */
export async function resumeChat(id: string): Promise<SendResult> {
  return resume(chatIdOf(id), undefined);
}

/** The same for a chat whose start was stopped or cut short, and is wanted again: its first message goes out after all. */
export async function resumeStart(id: string, signal?: AbortSignal): Promise<SendResult> {
  return resume(chatIdOf(id), signal, undefined, { again: true });
}

/** Resumes the session that a message goes to, unless that is stopped; messages for the same session share one launch. */
export function resumeWithReceipt(chatId: string, purpose: ResumeFor): Promise<SendResult> {
  const { target } = purpose;
  return launchOnce(target, lastEventAt(target), (launch) =>
    resume(chatId, stopSignal(target), { ...purpose, launch }),
  );
}

async function resume(
  chatId: string,
  signal: AbortSignal | undefined,
  purpose?: ResumeFor & { readonly launch: LaunchEntry },
  options: { readonly again?: true } = {},
): Promise<SendResult> {
  if (continuationBlocksWork(chatId)) return CONTINUATION_PENDING;
  const session = purpose?.target ?? activeSessionOf(chatId);
  const earlierStop = pendingStop(session);
  try {
    const stopFailure = await earlierStop?.outcome;
    if (stopFailure) return chatCommandFailed(chatId, stopFailure);
    const client = currentRuntime();
    if (!client) return offlineFailure(chatId);
    const refusal = (await checkSessionWorkspace(session)) ?? (await resumeLimitsRefusal(session, signal));
    if (refusal) return chatCommandFailed(chatId, refusal);

    const canDispatch = () => {
      if (signal?.aborted) return false;
      if (!purpose) return true;
      if (activeSessionOf(chatId) !== session || childStop(purpose.id) || purpose.launch.stop) return false;
      return !isOpenSessionState(sessionState(session) ?? "cancelled");
    };
    const args = { session_id: session, ...options, ...(await resumeOptions(session)) };
    const result = await withModeRecovery(
      chatId,
      (body) => client.call(sessionTools.resume, body, { ...(signal && { signal }), canDispatch }),
      args,
    );
    if (signal?.aborted) return CANCELLED_RESULT;
    const launch = purpose?.launch;
    if (!result.ok) {
      // The chat goes on in another session, where nothing has to be resumed for it.
      if (await recoverChatLineage(chatId, session, client, result.error)) return { ok: true };
      if (await restartInProjectFolder(chatId, session, client, result.error)) return { ok: true };
      if (!result.dispatchSkipped || !purpose) return chatCommandFailed(chatId, result.error);
      const stopped = await stopOutcome(chatId, purpose.id);
      if (stopped) return stopped;
      // The session is open again, or the chat goes on in another: nothing had to be resumed.
      return launch?.stop ? chatCommandFailed(chatId, EXPLICIT_STOP_ERROR) : { ok: true };
    }
    if (launch?.stop === "ambiguous") {
      const status = await refreshSessionStatus(chatId, session, client);
      if (!status.ok) return chatCommandFailed(chatId, status.error);
    }
    if (launch?.stop) return chatCommandFailed(chatId, EXPLICIT_STOP_ERROR);
    if (earlierStop && pendingStop(session) === earlierStop) setPendingStop(session, null);
    launch?.acknowledge();
    return sendSucceeded(chatId);
  } catch (error) {
    reportHandledError(error, { site: "chat.outgoing", sessionId: session });
    return chatCommandFailed(chatId, toRuntimeError(error));
  }
}
