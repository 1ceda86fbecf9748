import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { currentRuntime } from "../../../stores/current-runtime";
import { findChat } from "../../../stores/records";
import { getSessionStatus } from "../../../stores/sessions";
import { chatCommandFailed } from "../outcome";
import { keepCurrentChatApp } from "./cancel";
import { canChooseChatContinuation, canKeepCurrentApp } from "./rules";
import { newContinuationChoice, retryChatContinuation, startChatContinuation } from "./start";
import { states } from "./store";
import { firstDeliveryHandoffs } from "./under-way";

interface EngineChoice {
  readonly harness: string;
  /** Null leaves the AI app its own default. */
  readonly model: string | null;
  readonly fast?: boolean;
}

/** Gives the first message, which waits for its AI app's quota, to another one. */
async function handOffFirstMessage(
  chatId: string,
  session_id: string,
  key: string,
  { harness, model }: EngineChoice,
): Promise<void> {
  const client = currentRuntime();
  if (!client || getSessionStatus(session_id)?.harness === harness) return;
  const request = { session_id, key, harness, model };
  firstDeliveryHandoffs.set(chatId, harness);
  const result = await client.call(sessionTools.app_handoff_first_delivery, request);
  firstDeliveryHandoffs.set(chatId, undefined);
  // One that does not wait any more is on its way to an AI app.
  if (!result.ok && result.error.code !== "invalid_state") chatCommandFailed(chatId, result.error);
}

/** Lets the chat go on with another AI app, or with a model for which its AI app needs a new session. */
export async function switchChatEngine(id: string, wanted: EngineChoice): Promise<void> {
  const { harness, model, fast } = wanted;
  const chat = findChat(id);
  if (!chat) return;
  const { active_session_id: session_id, first_delivery_state, pending_first_message_key } = chat.value;
  if (first_delivery_state === "quota" && pending_first_message_key !== undefined)
    return handOffFirstMessage(chat.id, session_id, pending_first_message_key, wanted);
  const status = getSessionStatus(session_id);
  const state = states.get(chat.id);
  const isReplacing = canChooseChatContinuation(chat.value, state);
  const isCurrent = status?.harness === harness && (model === null || status.model === model);
  if (isCurrent && isReplacing && canKeepCurrentApp(state)) return keepCurrentChatApp(chat.id);
  const choice = newContinuationChoice(session_id, {
    reason: "manual",
    candidate_harnesses: [harness],
    harness,
    model,
    ...(fast !== undefined && model !== null && { fast }),
    requires: ["code"],
    browser: status?.browser === true,
  });
  return isReplacing ? retryChatContinuation(chat.id, choice) : startChatContinuation(chat.id, choice);
}
