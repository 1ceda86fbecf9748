import { authorOf } from "@mivo/shared/runtime/protocol/message-author";
import { findMessage, optionsForNewMessage, type SendOptions } from "../../stores/message";
import { activeSessionOf } from "../../stores/records";
import { getSessionEvents } from "../../stores/session-events";
import { threadContextFromText } from "./thread/context";

/** The options for a new message that says what the chat's last one did. */
export function resendOptions(chatId: string): SendOptions {
  const last = getSessionEvents(activeSessionOf(chatId)).findLast(
    ({ type, payload }) =>
      type === "user_message" && !payload.in_turn && payload.sender_session_id === undefined,
  );
  const message = last?.type === "user_message" ? last.payload : undefined;
  const attachments = message?.attachments?.map(({ kind, attachment_id }) => ({ kind, attachment_id }));
  const known = findMessage(message?.key ?? "");
  const threadContext = threadContextFromText(message?.text ?? "");
  return {
    // After a reload only the session's own log knows.
    ...(known
      ? optionsForNewMessage(known)
      : {
          ...(threadContext && { threadContext }),
          ...(message && { author: authorOf(message), personText: message.person_text }),
          ...(message?.attachments && { uploads: message.attachments }),
        }),
    draftId: undefined,
    ...(attachments && { attachments }),
  };
}
