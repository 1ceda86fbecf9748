import type { Chat } from "@mivo/shared/records/chat";
import { reportHandledError } from "@mivo/shared/report/handled";
import { toRuntimeError } from "@mivo/shared/runtime/calling/call-failure";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { openingAuthorOf } from "@mivo/shared/runtime/protocol/message-author";
import { FOLDER_LIMITS_NEED_UPDATE } from "../../../engines/apps/folder-limits";
import { createMessage } from "../../../stores/message";
import { sendToChat } from "../attempt";
import { chatCommandFailed, type SendResult } from "../outcome";

// A chat's first message goes out with the start of its session, whose log tells what became of it. Earlier versions left
// one out of the log that its AI app could not take: there the chat's record says what to send again.

type Retry = NonNullable<Chat["first_delivery_retry"]>;

interface FirstDeliveryFailure {
  readonly error: RuntimeErrorData;
  readonly retry?: () => Promise<SendResult>;
}

const NOT_DELIVERED = "First message delivery failed";

export function firstDeliveryFailure(
  chat: { readonly id: string; readonly value: Chat } | undefined,
): FirstDeliveryFailure | null {
  if (!chat) return null;
  const { first_delivery_state: state, first_delivery_retry: retry } = chat.value;
  if (state === "claude_update_required") return { error: FOLDER_LIMITS_NEED_UPDATE };
  if (state === "uncertain") return { error: { code: "delivery_uncertain", message: NOT_DELIVERED } };
  if (state !== "failed") return null;
  const error: RuntimeErrorData = { code: "internal_error", message: NOT_DELIVERED };
  if (!retry) return { error };
  return {
    error,
    async retry() {
      try {
        return await retryFirstDelivery(chat.id, chat.value, retry);
      } catch (failure) {
        reportHandledError(failure, { site: "chat.outgoing", sessionId: chat.id });
        return chatCommandFailed(chat.id, toRuntimeError(failure));
      }
    },
  };
}

/** Sends the first message again, under its own key; once it is in the log, the record keeps nothing of it. */
async function retryFirstDelivery(chatId: string, chat: Chat, retry: Retry): Promise<SendResult> {
  const author = openingAuthorOf(chat);
  const message = createMessage(retry.message, {
    key: retry.key,
    attachments: retry.attachments,
    author,
    // The record has their own words, without the files that the message names.
    ...(author === "person" && { personText: chat.first_message ?? undefined }),
  });
  // What kept the message from its session may have ended that, too.
  return sendToChat(chatId, message);
}
