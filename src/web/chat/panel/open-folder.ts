import { openFolder } from "../../runtime/folders";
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
