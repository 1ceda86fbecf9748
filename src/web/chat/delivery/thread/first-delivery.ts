import type { Chat } from "@mivo/shared/records/chat";
import { reportHandledError } from "@mivo/shared/report/handled";
import { toRuntimeError } from "@mivo/shared/runtime/calling/call-failure";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { openingAuthorOf } from "@mivo/shared/runtime/protocol/message-author";
import { waitUntil } from "@mivo/shared/values/wait-until";
import { FOLDER_LIMITS_NEED_UPDATE } from "../../../engines/apps/folder-limits";
import { saveRecord } from "../../../stores/record-write";
import { findChat, subscribeChats } from "../../../stores/records";
import { chatCommandFailed, type SendResult } from "../outcome";
import { sendChatMessage } from "../send-message";
import { writeMessage } from "../write-message";

// A chat's first message goes out with the start of its session. Where that failed, the chat's record says what to
// send when the person tries again.

type Retry = NonNullable<Chat["first_delivery_retry"]>;

interface PendingRetry {
  readonly retry: Retry;
  readonly chat: Chat;
}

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
        return await retryFirstDelivery(chat.id, { retry, chat: chat.value });
      } catch (failure) {
        reportHandledError(failure, { site: "chat.outgoing", sessionId: chat.id });
        return chatCommandFailed(chat.id, toRuntimeError(failure));
      }
    },
  };
}

/** Waits while the first message is being delivered; null unless the person can try it again then. */
export const waitForFirstDelivery = (chatId: string, signal?: AbortSignal): Promise<PendingRetry | null> =>
  waitUntil({
    decide() {
      const chat = findChat(chatId)?.value;
      if (chat?.pending_first_message && chat.first_delivery_state === undefined) return undefined;
      const retry = chat?.first_delivery_retry;
      return retry ? { retry, chat } : null;
    },
    sources: [subscribeChats],
    otherwise: null,
    signal,
  });

/** Sends the first message again, under its own key. */
export async function retryFirstDelivery(
  chatId: string,
  { retry, chat: started }: PendingRetry,
): Promise<SendResult> {
  const author = openingAuthorOf(started);
  const message = writeMessage(chatId, retry.message, {
    key: retry.key,
    attachments: retry.attachments,
    author,
    // The record has their own words, without the files that the message names.
    ...(author === "person" && { personText: started.first_message ?? undefined }),
  });
  // What kept the message from its session may have ended that, too.
  const result = await sendChatMessage(chatId, message, {});
  const chat = findChat(chatId)?.value;
  if (result.ok && chat?.first_delivery_retry?.key === retry.key) {
    const { first_delivery_state: _state, first_delivery_retry: _retry, ...delivered } = chat;
    await saveRecord("chats", chatId, delivered, chat);
  }
  return result;
}

/** Null where there was nothing to try again. */
export async function resumeFirstDelivery(chatId: string, signal?: AbortSignal): Promise<SendResult | null> {
  const pending = await waitForFirstDelivery(chatId, signal);
  return pending && !signal?.aborted ? retryFirstDelivery(chatId, pending) : null;
}
