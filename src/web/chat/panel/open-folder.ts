import type { Chat } from "@mivo/shared/records/chat";
import { featureOff } from "../../device/bridge";
import type { I18n } from "../../i18n/use-i18n";
import { openFolder } from "../../runtime/folders";
import type { MenuEntry } from "../../ui/menu-items";
import { toggleErrorToast } from "../../ui/toasts";

/** Shows a chat's folder in the system's file manager, or says that this did not work. */
export async function openChatFolder(folder: string): Promise<void> {
  const { ok } = await openFolder(folder);
  toggleErrorToast(
    ok,
    { key: "errors.folder.title" },
    { detail: { key: "newChat.personal.openFailed" }, retry: () => void openChatFolder(folder) },
  );
}

/** Leads to the folder of a chat outside of projects, where it can be opened on this computer. */
export function openChatFolderItem(
  { project_id, folder }: Pick<Chat, "project_id" | "folder">,
  text: I18n["text"],
): readonly MenuEntry[] {
  if (project_id !== null || folder === undefined || featureOff("openLocally")) return [];
  return [
    {
      label: text("newChat.personal.openFolder"),
      track: "newChat.personal.openFolder",
      icon: "folder",
      onSelect: () => void openChatFolder(folder),
    },
  ];
}
