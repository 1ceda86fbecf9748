import { useI18n } from "../i18n/use-i18n";
import type { MenuEntry } from "../ui/menu-items";

/** The actions of a chat, as its header offers them. */
export function useChatActions(onDelete = () => {}): readonly MenuEntry[] {
  const { text } = useI18n();
  const act = () => {};
  return [
    { label: text("chat.menu.rename"), track: "chat.menu.rename", icon: "pencil", onSelect: act },
    { label: text("chat.menu.pin"), track: "chat.menu.pin", icon: "pin", onSelect: act, disabled: true },
    {
      label: text("sidebar.copyFolderPath"),
      track: "sidebar.copyFolderPath",
      icon: "copy",
      onSelect: act,
      availableReadOnly: true,
      separatorAfter: true,
    },
    {
      label: text("chat.menu.delete"),
      track: "chat.menu.delete",
      icon: "trash",
      tone: "danger",
      onSelect: onDelete,
    },
  ];
}
