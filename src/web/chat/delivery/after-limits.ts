import type { Chat } from "@mivo/shared/records/chat";
import type { Settings } from "@mivo/shared/records/settings";
import { saveRecord } from "../../stores/record-write";
import { findChat } from "../../stores/records";

// Whether a coworker takes its work up again by itself once its AI app's usage limit has been reset.

export const continuesAfterLimits = (
  chat: Pick<Chat, "continue_after_limits"> | null,
  settings: Pick<Settings, "continue_after_limits">,
): boolean => settings.continue_after_limits || chat?.continue_after_limits === true;

/** Says it for one chat; the person's settings say it for all. */
export async function setContinueAfterLimits(chatId: string, on: boolean): Promise<boolean> {
  const chat = findChat(chatId)?.value;
  if (!chat) return false;
  const { continue_after_limits: _, ...without } = chat;
  return saveRecord("chats", chatId, on ? { ...without, continue_after_limits: true } : without, chat);
}
