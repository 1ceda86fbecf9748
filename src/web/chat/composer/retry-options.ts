import { findChat } from "../../stores/records";
import { queuedMessageOptions } from "../../stores/send-queue";
import type { KeyedSendOptions } from "../delivery/send-options";

/** How a message is to be sent again: as it last went out, and so to the same session. */
export function retryOptions(chatId: string, message: string, options: KeyedSendOptions): KeyedSendOptions {
  if (findChat(chatId)?.value.thread_id) return options;
  return { ...options, ...queuedMessageOptions(chatId, message, options.key), key: options.key };
}
