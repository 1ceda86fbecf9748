import type { Chat } from "@mivo/shared/records/chat";
import { useState } from "react";
import { renameChatByText } from "../chat/delivery/titles";
import { type I18n, useI18n } from "../i18n/use-i18n";
import { hasCurrentAppApi } from "../stores/connection";
import { saveRecord } from "../stores/record-write";
import { findChat } from "../stores/records";
import type { MenuEntry } from "../ui/menu-items";

const isPinned = (chat: Pick<Chat, "pinned_at">): boolean => chat.pinned_at !== undefined;

async function setPinned(chatId: string, pinned: boolean): Promise<void> {
  const chat = findChat(chatId)?.value;
  // Another window may have been quicker.
  if (!chat || chat.archived || isPinned(chat) === pinned || !hasCurrentAppApi()) return;
  const { pinned_at: _, ...unpinned } = chat;
  await saveRecord("chats", chatId, pinned ? { ...chat, pinned_at: Date.now() } : unpinned, chat);
}

interface ListedChat {
  readonly id: string;
  readonly value: Pick<Chat, "archived" | "pinned_at">;
}

/** The menu's entry that pins a chat to the top of the sidebar, or takes it from there. */
export function pinChatItem(
  chats: readonly ListedChat[],
  chatId: string,
  text: I18n["text"],
): readonly MenuEntry[] {
  const chat = chats.find(({ id }) => id === chatId)?.value;
  if (!chat || chat.archived) return [];
  const pinned = isPinned(chat);
  const key = pinned ? "chat.menu.unpin" : "chat.menu.pin";
  const onSelect = () => void setPinned(chatId, !pinned);
  return [{ label: text(key), track: key, icon: pinned ? "pin-off" : "pin", onSelect }];
}

/** A row whose title the person types just now. */
export interface RowEditing {
  readonly label: string;
  readonly onCommit: (typed: string) => void;
  readonly onCancel: () => void;
}

/** The entries of a row's menu that rename and pin its chat. One row at a time can be renamed. */
export function useChatRenameItems(): {
  readonly items: (chatId: string) => readonly MenuEntry[];
  readonly editedChat: string | null;
  readonly editing: (chatId: string) => RowEditing | null;
} {
  const { text } = useI18n();
  const [editedChat, setEditedChat] = useState<string | null>(null);
  const label = text("chat.menu.rename");
  const close = () => setEditedChat(null);
  return {
    items(chatId) {
      const chat = findChat(chatId);
      const onSelect = () => setEditedChat(chatId);
      return [
        { label, track: "chat.menu.rename", icon: "pencil", onSelect },
        ...(chat ? pinChatItem([chat], chatId, text) : []),
      ];
    },
    editedChat,
    editing: (chatId) =>
      chatId === editedChat
        ? {
            label,
            onCommit(typed) {
              close();
              void renameChatByText(chatId, typed);
            },
            onCancel: close,
          }
        : null,
  };
}
