import type { ReactNode } from "react";
import { useChatArchive } from "../../../actions/chat-archive";
import { useDeleteChatItem } from "../../../actions/chat-delete";
import { pinChatItem } from "../../../actions/pin-rename";
import type { MessageKey } from "../../../i18n/catalogs/en/index";
import { type I18n, useI18n } from "../../../i18n/use-i18n";
import { useChatValue } from "../../../stores/records";
import { DropdownMenu } from "../../../ui/menu";
import type { MenuEntry } from "../../../ui/menu-items";
import { openChatFolderItem } from "../../panel/open-folder";

interface ChatMenuProps {
  readonly chatId: string;
  readonly onRename: () => void;
  /** null where there is nothing to open. */
  readonly onDetails: (() => void) | null;
  readonly onTasks: (() => void) | null;
}

interface ChatMenuState {
  readonly menuItems: readonly MenuEntry[];
  readonly dialog: ReactNode;
}

const wholeChat = <T,>(chat: T) => chat;

/** What can be done with a whole chat. */
function useChatMenu({ chatId, onRename, onDetails, onTasks }: ChatMenuProps): ChatMenuState {
  const { text } = useI18n();
  const chat = useChatValue(chatId, wholeChat);
  const { archive, restore, dialog: archiveDialog } = useChatArchive();
  const deletion = useDeleteChatItem();
  const entry = (key: MessageKey, icon: MenuEntry["icon"], onSelect: () => void): MenuEntry => ({
    label: text(key),
    track: key,
    ...(icon && { icon }),
    onSelect,
  });
  return {
    menuItems: chat
      ? [
          entry("chat.menu.rename", "pencil", onRename),
          ...pinChatItem([{ id: chatId, value: chat }], chatId, text),
          ...(onDetails ? [entry("chat.menu.details", "info", onDetails)] : []),
          ...(onTasks ? [entry("chat.menu.tasks", "sparkles", onTasks)] : []),
          ...openChatFolderItem(chat, text),
          chat.archived
            ? entry("common.unarchive", "archive", () => restore(chatId))
            : entry("chat.menu.archive", "archive", () => archive(chatId)),
          ...deletion.items(chatId),
        ]
      : [],
    dialog: (
      <>
        {archiveDialog}
        {deletion.dialog}
      </>
    ),
  };
}

const chatMenuModel = (text: I18n["text"], items: readonly MenuEntry[]) => ({
  track: "chat.header.moreActions" as const,
  label: text("chat.header.moreActions"),
  menuLabel: text("chat.menu.label"),
  items,
});

export function ChatMenu(props: ChatMenuProps) {
  const { text } = useI18n();
  const { menuItems, dialog } = useChatMenu(props);
  return (
    <>
      {menuItems.length > 0 && <DropdownMenu variant="ghost" {...chatMenuModel(text, menuItems)} />}
      {dialog}
    </>
  );
}
