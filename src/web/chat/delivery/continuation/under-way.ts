import { createKeyedStore, useKeyedStore } from "../../../stores/keyed-store";
import { onAppDataReset } from "../../../stores/lifecycle";
import { useChatValue } from "../../../stores/records";
import { continuationBusy } from "./rules";
import { useContinuation } from "./store";

/** The AI apps that first messages are being given to, by chat. */
export const firstDeliveryHandoffs = createKeyedStore<string>();
onAppDataReset(firstDeliveryHandoffs.clear);

/** The AI app that the chat's first message is being given to; null where it stays where it is. */
export const useFirstDeliveryHandoff = (chatId: string): string | null =>
  useKeyedStore(firstDeliveryHandoffs, chatId) ?? null;

/**
 * The AI app that the chat is moving to: "" while nobody knows it yet, and where it moves to another folder alone. null
 * where it is not moving.
 */
export function useMovingTo(chatId: string): string | null {
  const chat = useChatValue(chatId, ({ active_session_id, pending_continuation }) => ({
    active_session_id,
    pending_continuation,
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
