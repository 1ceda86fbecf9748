import { findChat } from "../../stores/records";
import type { KeyedSendOptions } from "../../stores/send-options";
import { queuedMessageOptions } from "../../stores/send-queue";

/** How a message is to be sent again: as it last went out, and so to the same session. */
export function retryOptions(chatId: string, message: string, options: KeyedSendOptions): KeyedSendOptions {
  if (findChat(chatId)?.value.thread_id) return options;
  return { ...options, ...queuedMessageOptions(chatId, message, options.key), key: options.key };
}
