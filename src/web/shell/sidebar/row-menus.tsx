import { type ReactNode, useMemo } from "react";
import { useChatArchive } from "../../actions/chat-archive";
import { useDeleteChatItem } from "../../actions/chat-delete";
import { useProjectFolderMenu } from "../../actions/folder-menu";
import { useChatRenameItems } from "../../actions/pin-rename";
import { useStableCallback } from "../../hooks/stable-callback";
import { useI18n } from "../../i18n/use-i18n";
import { findChat, findProject } from "../../stores/records";
import { type ContextMenuContent, useContextMenu } from "../../ui/context-menu";
import { useReadOnly } from "../../ui/read-only";
import { EditedRowContext } from "./row-state";
import { CHAT_MENU, PROJECT_MENU } from "./rows";

/** Gives the rows inside their menus: one for all of them, made when somebody opens it. */
export function RowMenus({ children }: { readonly children: ReactNode }) {
  const { text } = useI18n();
  const isReadOnly = useReadOnly();
  const { archive, dialog: archiveDialog } = useChatArchive();
  const deletion = useDeleteChatItem();
  const folders = useProjectFolderMenu();
  const { items: renameItems, editedChat, editing } = useChatRenameItems();

  function chatMenu(chatId: string): ContextMenuContent | null {
    const chat = findChat(chatId)?.value;
    if (!chat) return null;
    const onSelect = () => archive(chatId);
    return {
      track: "chat.menu.label",
      label: chat.title,
      items: [
        ...renameItems(chatId),
        { label: text("chat.menu.archive"), track: "chat.menu.archive", icon: "archive", onSelect },
        ...deletion.items(chatId),
      ],
    };
  }
  function projectMenu(projectId: string): ContextMenuContent | null {
    const label = findProject(projectId)?.value.name;
    if (label === undefined) return null;
    return { track: "project.moreActions", label, items: folders.project(projectId) };
  }
  const { menu, ...opening } = useContextMenu(({ dataset: { menuRow = "" } }) => {
    if (isReadOnly) return null;
    if (menuRow.startsWith(CHAT_MENU)) return chatMenu(menuRow.slice(CHAT_MENU.length));
    return menuRow.startsWith(PROJECT_MENU) ? projectMenu(menuRow.slice(PROJECT_MENU.length)) : null;
  });

  const label = text("chat.menu.rename");
  const onCommit = useStableCallback((typed: string) => editing(editedChat ?? "")?.onCommit(typed));
  const onCancel = useStableCallback(() => editing(editedChat ?? "")?.onCancel());
  const edited = useMemo(
    () => (editedChat === null ? null : { chatId: editedChat, label, onCommit, onCancel }),
    [editedChat, label, onCommit, onCancel],
  );
  return (
    <div className="contents" {...opening}>
      <EditedRowContext value={edited}>{children}</EditedRowContext>
      {menu}
      {archiveDialog}
      {deletion.dialog}
      {folders.dialog}
    </div>
  );
}
