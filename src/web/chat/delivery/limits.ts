import type { Chat } from "@mivo/shared/records/chat";
import { findChat } from "../../stores/records";
import { type LimitNotice, optionsForNewMessage, type SendOptions } from "../../stores/send-options";

/** The change of its limits that the coworker has yet to hear of. */
export function pendingLimitChange({
  limit_context: context,
}: Pick<Chat, "limit_context">): LimitNotice | null {
  if (!context) return null;
  const { current, delivered, submission } = context;
  if (delivered === current || submission?.text === current) return null;
  return { signature: current, changed: delivered !== null };
}

/**
 * The options for sending a message again. If the limits that went with it changed since, it is a new message with
 * a key of its own.
 */
export function refreshSendOptionsForLimits(chatId: string, options: SendOptions): SendOptions {
  const chat = findChat(chatId)?.value;
  if (!chat || options.deliveryTarget !== undefined || options.limitChange === undefined) return options;
  const isCurrent = options.limitChange
    ? options.limitChange.signature === chat.limit_context?.current
    : pendingLimitChange(chat) === null;
  return isCurrent ? options : optionsForNewMessage(options);
}
