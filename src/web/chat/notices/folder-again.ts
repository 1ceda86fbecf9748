import type { Project } from "@mivo/shared/records/project";
import { featureOff } from "../../device/bridge";
import type { I18n } from "../../i18n/use-i18n";
import { pickFolder } from "../../runtime/folders";
import { saveRecord } from "../../stores/record-write";
import { findChat, findProject, type RecordRow } from "../../stores/records";
import { setSendFailure } from "../../stores/send-queue";
import type { BannerAction } from "../../ui/banner";
import type { BannerSpec } from "../../ui/banner-spec";

// Lets the person say where a folder is that Mivo does not find, or may not use.

/** Only the desktop can show a folder picker, and only there a choice allows work in the folder. */
export const nativeFoldersUnavailable = (): boolean => featureOff("nativePicker") || featureOff("trust");

export function chooseFolderAgainAction(
  text: I18n["text"],
  onChosen?: (path: string) => unknown,
): BannerAction {
  return {
    label: text("errors.folder.chooseAgain"),
    track: "errors.folder.chooseAgain",
    variant: "secondary",
    async onClick() {
      const picked = await pickFolder();
      if (picked.ok && picked.path !== null) onChosen?.(picked.path);
    },
  };
}

/** The project that a chat belongs to, by the id of the chat or of any of its sessions. */
export const chatProject = (id: string): RecordRow<"projects"> | undefined =>
  findProject(findChat(id)?.value.project_id);

/** Says where the project is now; the chat's next message then goes there. */
async function replaceProjectFolder(
  chatId: string,
  { id, value }: { readonly id: string; readonly value: Project },
  folder: string,
  goOn: (() => void) | undefined,
): Promise<void> {
  if (!(await saveRecord("projects", id, { ...value, folder }, value))) return;
  setSendFailure(findChat(chatId)?.id ?? chatId, null);
  goOn?.();
}

/** `goOn` does what the folder was wanted for; without it the person sends their message again. */
export function folderMissingBanner(
  text: I18n["text"],
  agent: string,
  chatId: string,
  project: RecordRow<"projects">,
  goOn?: () => void,
): BannerSpec {
  const key = "errors.command.folderMissing.title";
  const title = text(key);
  const canChoose = !nativeFoldersUnavailable();
  const place = canChoose ? "errors.command.folderMissing.body" : "errors.command.folderMissing.webBody";
  const detail = goOn && canChoose ? "chat.continuation.folderMoved.body" : place;
  return {
    tone: "error",
    title,
    detail: text(detail, { agent }),
    icon: "triangle-alert",
    report: { title, code: "folder_missing", key },
    ...(canChoose && {
      extra: chooseFolderAgainAction(text, (folder) => replaceProjectFolder(chatId, project, folder, goOn)),
    }),
  };
}
