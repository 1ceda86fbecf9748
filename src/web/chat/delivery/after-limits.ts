import { saveRecord } from "../../stores/record-write";
import { findChat } from "../../stores/records";

/**
 * Whether the chat's coworker takes its work up again by itself once its AI app's usage limit has been reset. The
 * person's settings say it for all chats.
 */
export async function setContinueAfterLimits(chatId: string, on: boolean): Promise<boolean> {
  const chat = findChat(chatId)?.value;
  if (!chat) return false;
  const { continue_after_limits: _, ...without } = chat;
  return saveRecord("chats", chatId, on ? { ...without, continue_after_limits: true } : without, chat);
}
