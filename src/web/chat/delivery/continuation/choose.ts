import { findChat } from "../../../stores/records";
import { getSessionStatus } from "../../../stores/sessions";
import { keepCurrentChatApp } from "./cancel";
import { canChooseChatContinuation, canKeepCurrentApp } from "./rules";
import { type ContinuationChoice, retryChatContinuation, startChatContinuation } from "./start";
import { states } from "./store";

interface EngineChoice {
  readonly harness: string;
  /** Null leaves the AI app its own default. */
  readonly model: string | null;
  readonly fast?: boolean;
}

/** Lets the chat go on with another AI app, or with a model for which its AI app needs a new session. */
export async function switchChatEngine(id: string, { harness, model, fast }: EngineChoice): Promise<void> {
  const chat = findChat(id);
  if (!chat) return;
  const { active_session_id: session_id } = chat.value;
  const status = getSessionStatus(session_id);
  const state = states.get(chat.id);
  const isReplacing = canChooseChatContinuation(chat.value, state);
  const isCurrent = status?.harness === harness && (model === null || status.model === model);
  if (isCurrent && isReplacing && canKeepCurrentApp(state)) return keepCurrentChatApp(chat.id);
  const choice: ContinuationChoice = {
    ...{ contract_version: 1, action: "start", session_id, request_id: crypto.randomUUID() },
    ...{ reason: "manual", trigger_seq: null, candidate_harnesses: [harness], harness, model },
    ...(fast !== undefined && model !== null && { fast }),
    ...{ requires: ["code"], browser: status?.browser === true },
    ...(status && { mode: status.mode }),
  };
  return isReplacing ? retryChatContinuation(chat.id, choice) : startChatContinuation(chat.id, choice);
}
