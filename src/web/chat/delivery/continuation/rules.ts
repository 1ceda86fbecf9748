import type { Chat } from "@mivo/shared/records/chat";
import { isMoveUnderWay } from "@mivo/shared/runtime/session-work";
import { findChat } from "../../../stores/records";
import { type ChatContinuationState, states } from "./store";

// What a move of a chat keeps from being done, and what the person can do about it.

type State = ChatContinuationState | null | undefined;
type Binding = Pick<Chat, "active_session_id" | "pending_continuation">;

const isAsking = ({ starting, retrying, cancelling }: ChatContinuationState) =>
  starting || retrying || cancelling;

/** What names a move: the session that it leaves, and the request for it. */
export interface ContinuationKey {
  readonly session_id: string;
  readonly request_id: string;
}

export const isSameMove = (one: ContinuationKey, other: ContinuationKey): boolean =>
  one.session_id === other.session_id && one.request_id === other.request_id;

/** The Runtime refused this very start, so that there is nothing to wait for. */
export const refusedIntent = (state: State, key: ContinuationKey): boolean =>
  state?.startRefused === true && state.selection !== null && isSameMove(state.selection, key);

/** Whether the chat takes no messages until its move has come to an end. */
export function blocksWork(chat: Binding, state: State): boolean {
  if (chat.pending_continuation || (state && isAsking(state))) return true;
  const operation = state?.operation;
  if (!operation) return false;
  const { phase, session_id, target_session_id } = operation;
  if (phase === "complete")
    return target_session_id !== chat.active_session_id && session_id === chat.active_session_id;
  return session_id === chat.active_session_id && phase !== "cancelled";
}

export function continuationBlocksWork(chatId: string): boolean {
  const chat = findChat(chatId);
  return chat !== undefined && blocksWork(chat.value, states.get(chat.id));
}

/** Whether the Runtime is at it, so that there will be news. */
export function continuationBusy(chat: Binding, state: State): boolean {
  const { pending_continuation: pending, active_session_id } = chat;
  if (pending && !refusedIntent(state, pending)) return true;
  const operation = state?.operation;
  return operation?.session_id === active_session_id && isMoveUnderWay(operation.phase);
}

/** Whether another choice may take the place of what went wrong. */
export function continuationAllowsReplacement(state: State): boolean {
  if (!state || isAsking(state)) return false;
  const { operation, error, refusal } = state;
  if (operation?.failure?.uncertain_send || operation?.phase === "complete") return false;
  return (
    error !== null || refusal !== null || operation?.phase === "failed" || operation?.phase === "abandoned"
  );
}

/** Whether the person may choose another AI app for the chat in the place of the last choice. */
export function canChooseChatContinuation(chat: Binding | null | undefined, state: State): boolean {
  if (continuationAllowsReplacement(state)) return true;
  if (!state || isAsking(state) || !chat || chat.pending_continuation) return false;
  const { operation } = state;
  return (
    operation?.session_id === chat.active_session_id &&
    (operation.phase === "failed" || operation.phase === "cancelled" || operation.phase === "abandoned")
  );
}

/** Whether a choice of the person's that went wrong can be dropped, so that the chat stays as it is. */
export function canKeepCurrentApp(state: State): boolean {
  if (!state || !continuationAllowsReplacement(state)) return false;
  const { operation, selection, startRefused } = state;
  if ((selection ?? operation)?.reason !== "manual") return false;
  return operation ? operation.phase === "failed" || operation.phase === "abandoned" : startRefused;
}
