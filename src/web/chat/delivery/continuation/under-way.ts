import { useChatValue } from "../../../stores/records";
import { continuationBusy } from "./rules";
import { useContinuation } from "./store";

/**
 * The AI app that the chat is moving to: "" while nobody knows it yet, and where it moves to another folder alone. null
 * where it is not moving.
 */
export function useMovingTo(chatId: string): string | null {
  const chat = useChatValue(chatId, ({ active_session_id, pending_continuation }) => ({
    ...{ active_session_id, pending_continuation },
  }));
  const state = useContinuation(chatId);
  if (!chat) return null;
  const hasFailed = Boolean(state && (state.error ?? state.refusal ?? state.operation?.failure));
  const isAsking = state?.starting || state?.retrying || state?.cancelling;
  if (!isAsking && (hasFailed || !continuationBusy(chat, state))) return null;
  const selection = state?.selection ?? chat.pending_continuation?.start;
  if (selection?.destination_folder !== undefined) return "";
  return state?.operation?.selected?.harness ?? selection?.harness ?? "";
}
