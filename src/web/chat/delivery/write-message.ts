import type { Chat } from "@mivo/shared/records/chat";
import { tellSameLimits } from "@mivo/shared/records/limits-told";
import {
  createMessage,
  findMessage,
  type LimitNotice,
  type Message,
  optionsForNewMessage,
  type SendOptions,
  standingDispatch,
} from "../../stores/message";
import { findChat } from "../../stores/records";
import { brainstormFlavour } from "./flavour";
import { threadContextFor } from "./thread/context";

/** Writes a message for this chat, together with what its coworker has yet to hear. */
export function writeMessage(chatId: string, text: string, options: SendOptions = {}): Message {
  const earlier = options.key === undefined ? undefined : findMessage(options.key);
  if (earlier) return earlier;
  const chat = findChat(chatId)?.value;
  const isPinned = options.deliveryTarget !== undefined;
  return createMessage(text, {
    ...options,
    threadContext:
      options.threadContext === undefined ? threadContextFor(chatId, text) : options.threadContext,
    brainstorm: options.brainstorm ?? (isPinned ? null : brainstormFlavour(chatId)),
    limitChange: options.limitChange ?? (chat ? pendingLimitChange(chat) : null),
  });
}

/** The change of its limits that the coworker has yet to hear of. */
export function pendingLimitChange({
  limit_context: context,
}: Pick<Chat, "limit_context">): LimitNotice | null {
  if (!context) return null;
  const { current, delivered, submission } = context;
  if (delivered === current || submission?.text === current) return null;
  return { signature: current, changed: delivered !== null && !tellSameLimits(delivered, current) };
}

/** The message to send again. If the limits that went with it have changed since, that is a new one. */
export function messageToRepeat(chatId: string, message: Message): Message {
  const chat = findChat(chatId)?.value;
  if (!chat || message.deliveryTarget !== undefined || standingDispatch(message)) return message;
  const isCurrent = message.limitChange
    ? message.limitChange.signature === chat.limit_context?.current
    : pendingLimitChange(chat) === null;
  return isCurrent ? message : writeMessage(chatId, message.text, optionsForNewMessage(message));
}
