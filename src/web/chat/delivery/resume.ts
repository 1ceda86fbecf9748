import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { currentRuntime } from "../../stores/current-runtime";
import { activeSessionOf } from "../../stores/records";
import { untilFree } from "../../stores/stops";
import {
  CANCELLED_RESULT,
  chatCommandFailed,
  chatIdOf,
  offlineFailure,
  type SendResult,
  sendSucceeded,
} from "./outcome";

/** Lets the chat's session take messages again. */
export const resumeChat = (id: string): Promise<SendResult> => resume(id, {});

/** The same, and has it carry out what it did not answer: also a first message whose start was stopped or cut short. */
export const resumeStart = (id: string, signal?: AbortSignal): Promise<SendResult> =>
  resume(id, { again: true }, signal);

async function resume(
  id: string,
  options: { readonly again?: true },
  signal?: AbortSignal,
): Promise<SendResult> {
  const chatId = chatIdOf(id);
  const session_id = activeSessionOf(chatId);
  const obstacle = await untilFree(chatId);
  if (obstacle) return chatCommandFailed(chatId, obstacle);
  const client = currentRuntime();
  if (!client) return offlineFailure(chatId);
  const result = await client.call(
    sessionTools.resume,
    { session_id, ...options },
    { ...(signal && { signal }), canDispatch: () => !signal?.aborted },
  );
  if (signal?.aborted) return CANCELLED_RESULT;
  return result.ok ? sendSucceeded(chatId) : chatCommandFailed(chatId, result.error);
}
