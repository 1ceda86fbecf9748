import type { Chat } from "@mivo/shared/records/chat";
import type { ContinuationStart } from "@mivo/shared/runtime/protocol/continuation-start";
import { structurallyEqual } from "@mivo/shared/values/equality";
import { refreshChatBinding } from "../../../stores/record-tables";
import { saveChatBinding } from "../../../stores/record-write";
import { findChat, fitsRecordSize } from "../../../stores/records";

const MAX_TRIES = 4;

type ProjectMove = NonNullable<Chat["onboarding_moves"]>[string];

/** The move that the chat waits for, with what it keeps of an earlier one to the same place. */
function pendingOf(
  chat: Chat,
  start: ContinuationStart,
  move: ProjectMove | undefined,
): Chat["pending_continuation"] {
  const { session_id, request_id, destination_folder } = start;
  const known = destination_folder === undefined ? undefined : chat.pending_continuation?.move_card_key;
  const card = move?.card_key ?? known;
  return { session_id, request_id, start, ...(card !== undefined && { move_card_key: card }) };
}

/**
 * Has the chat wait for a move, or for none. Others write to the chat too, such as what the person has read, so that it may
 * take several tries; false where it cannot be stored. As soon as it is, another window may see to the move or end it. A
 * move to a project that was set up from the chat is kept with it.
 */
export async function savePending(
  chatId: string,
  start: ContinuationStart | null,
  move?: ProjectMove,
): Promise<boolean> {
  const requestOf = () => findChat(chatId)?.value.pending_continuation?.request_id;
  const replaced = requestOf();
  for (let tries = 0; tries < MAX_TRIES; tries += 1) {
    const chat = findChat(chatId)?.value;
    const known = requestOf();
    // Another window was quicker.
    if (!chat || (known !== replaced && known !== start?.request_id)) return false;
    const pending = start && pendingOf(chat, start, move);
    if (structurallyEqual(pending, chat.pending_continuation)) return true;
    const next: Chat = {
      ...chat,
      pending_continuation: pending,
      ...(move && { onboarding_moves: { ...chat.onboarding_moves, [move.card_key]: move } }),
    };
    if (start && !fitsRecordSize(next)) return false;
    if (await saveChatBinding(chatId, next, chat)) return true;
    await refreshChatBinding(chatId);
  }
  return false;
}
