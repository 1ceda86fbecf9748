import { activeSessionOf } from "../../stores/records";
import type { SendOptions } from "../../stores/send-options";
import { queuedMessageOptions } from "../../stores/send-queue";
import { getSessionEvents } from "../../stores/session-events";

/** The options for sending the chat's last message, which has this text, once more. */
export function resendOptions(chatId: string, text: string): SendOptions {
  const last = getSessionEvents(activeSessionOf(chatId)).findLast(
    ({ type, payload }) =>
      type === "user_message" && !payload.in_turn && payload.sender_session_id === undefined,
  );
  const message = last?.type === "user_message" ? last.payload : undefined;
  const attachments = message?.attachments?.map(({ kind, attachment_id }) => ({ kind, attachment_id }));
  return { ...queuedMessageOptions(chatId, text, message?.key), ...(attachments && { attachments }) };
}
