import type { Chat } from "@mivo/shared/records/chat";
import { isOpenSessionState, type SessionMode } from "@mivo/shared/runtime/protocol/enums";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { waitUntil } from "@mivo/shared/values/wait-until";
import {
  clearModelChange,
  modelChangeOf,
  setSessionModel,
  waitForModelChange,
} from "../../../engines/models/change";
import { defaultModelForMode, modelBlockedInMode, showModelFallback } from "../../../engines/models/rules";
import { currentRuntime, onRuntimeChange } from "../../../stores/current-runtime";
import { getSessionModels } from "../../../stores/models";
import { activeSessionOf, findChat, subscribeChats } from "../../../stores/records";
import { applySessionStatus, getSessionStatus, subscribeSessionStatuses } from "../../../stores/sessions";
import { sessionStatus } from "../../../sync/session-readers";
import { waitForChatSwitch } from "../continuation/read";
import { continuationBlocksWork } from "../continuation/rules";
import { newContinuationChoice, startChatContinuation } from "../continuation/start";

// Some models run only where nobody asks, so that another one has to take over when the person wants to be asked.

interface BlockedModel {
  readonly status: SessionStatus;
  readonly model: string;
}

/** The model that keeps the chat's session from working in the mode: one that it runs or is about to run. */
export function modelChangeNeeded(
  chatId: string,
  { active_session_id }: Pick<Chat, "active_session_id">,
  mode: SessionMode,
): BlockedModel | null {
  const status = getSessionStatus(active_session_id);
  if (!status) return null;
  const request = modelChangeOf(chatId);
  const wanted = request?.sessionId === active_session_id && request.state !== "failed" && request.model;
  const pending = status.model_change?.state === "pending" && status.model_change.model;
  const models = [wanted, pending, status.model].filter((model) => typeof model === "string");
  const model = models.find((each) => modelBlockedInMode(status.harness, each, mode));
  return model === undefined ? null : { status, model };
}

/** Waits until the session has come so far, or nobody wants to know any more. */
export const waitForSessionStatus = (
  sessionId: string,
  isWanted: () => boolean,
  hasCome: (status: SessionStatus) => boolean,
): Promise<boolean> =>
  waitUntil({
    decide() {
      const status = getSessionStatus(sessionId);
      return isWanted() && status && !hasCome(status) ? undefined : true;
    },
    sources: [subscribeSessionStatuses, subscribeChats, onRuntimeChange],
    otherwise: false,
  });

/**
 * Gives the session its AI app's own model, or the chat another session where the app cannot change it. False where
 * neither worked.
 */
export async function ensureModelFitsMode(
  chatId: string,
  { status, model }: BlockedModel,
  mode: SessionMode,
  isWanted: () => boolean,
): Promise<boolean> {
  const { session_id: session, harness } = status;
  await waitForModelChange(chatId);
  if (!isWanted()) return true;
  const client = currentRuntime();
  if (!client) return false;
  // The session may have another model by now, which the person chose.
  const latest = await sessionStatus(client, session);
  if (latest.ok) applySessionStatus(latest.data);
  const chat = findChat(chatId)?.value;
  if (!isWanted() || !chat || !modelChangeNeeded(chatId, chat, mode)) return true;
  const usual = defaultModelForMode(harness, mode);
  const canSwitch = getSessionModels(harness, session)?.model_switch === true;
  if (usual !== null && canSwitch && isOpenSessionState(getSessionStatus(session)?.state ?? status.state)) {
    const change = modelChangeOf(chatId);
    const result = await setSessionModel(session, usual);
    if (!isWanted()) return true;
    if (result?.ok) {
      const isSettled = (now: SessionStatus) =>
        (now.model === usual && !now.model_change) ||
        now.model_change?.state === "refused" ||
        !isOpenSessionState(now.state);
      await waitForSessionStatus(session, () => isWanted() && currentRuntime() === client, isSettled);
      if (!isWanted()) return true;
      const now = getSessionStatus(session);
      if (now?.model === usual && !now.model_change) {
        if (modelChangeOf(chatId) === change) clearModelChange(chatId);
        showModelFallback(harness, model, mode);
        return true;
      }
    }
    if (currentRuntime() !== client) return false;
  }
  await startChatContinuation(
    chatId,
    newContinuationChoice(session, {
      reason: "manual",
      candidate_harnesses: [harness],
      harness,
      model: null,
      requires: ["code"],
      browser: status.browser === true,
    }),
    { force: true },
  );
  if (continuationBlocksWork(chatId) && !(await waitForChatSwitch(chatId))) return false;
  if (activeSessionOf(chatId) === session) return false;
  showModelFallback(harness, model, mode);
  return true;
}
