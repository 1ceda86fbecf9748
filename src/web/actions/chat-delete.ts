import type { ReactNode } from "react";
import { featureOff } from "../device/bridge";
import { useI18n } from "../i18n/use-i18n";
import { chatHash, coworkerRoute } from "../router/hashes";
import { navigate } from "../router/router";
import { confirmLifecycle } from "../runtime/lifecycle";
import { findChat } from "../stores/records";
import { useManageFailedDialog } from "../ui/manage-failed";
import type { MenuEntry } from "../ui/menu-items";

/** Only chats outside projects have a folder of their own, which goes with them into the trash. */
function deletableChat(chatId: string) {
  const chat = findChat(chatId)?.value;
  const isDeletable = chat?.project_id === null && chat.training === null && !featureOff("openLocally");
  return isDeletable ? chat : null;
}

const isAtChat = (chatId: string) => location.hash.replace(/\?.*/, "") === chatHash(chatId);

/** The menu's entry that deletes a chat, where that can be done. */
export function useDeleteChatItem(): {
  readonly items: (chatId: string) => readonly MenuEntry[];
  readonly dialog: ReactNode;
} {
  const { text } = useI18n();
  const { ask, dialog } = useManageFailedDialog();
  const key = "chat.menu.delete";
  function askWhether(chatId: string) {
    const chat = deletableChat(chatId);
    if (!chat) return;
    ask({
      title: text("chat.delete.title", { title: chat.title }),
      body: text("chat.delete.body"),
      confirm: text(key),
      confirmTrack: key,
      danger: true,
      endsEdits: isAtChat(chatId),
      run: async () => !featureOff("openLocally") && (await confirmLifecycle("chat", "remove", chatId)),
      done: () => isAtChat(chatId) && navigate(coworkerRoute(chat.coworker_id)),
    });
  }
  return {
    items: (chatId) =>
      deletableChat(chatId)
        ? [
            {
              label: text(key),
              track: key,
              icon: "trash",
              tone: "danger",
              onSelect: () => askWhether(chatId),
            },
          ]
        : [],
    dialog,
  };
}
