import type { FolderReply, OpenFolderReply, PickDocumentsReply } from "@mivo/shared/bridge/folders";
import type { MivoBridge } from "@mivo/shared/bridge/members";
import { folderRequests } from "@mivo/shared/bridge/requests/folders";
import { reportHandledError } from "@mivo/shared/report/handled";
import { askBridge, bridgeOf, isUnreadable } from "../device/bridge";
import { isUnsafeLocalPath } from "../device/platform";
import { notifyFolderPicked } from "./folder-picked";

// Folders and files of the person's computer, by way of the main process. Nothing here fails: a request that
// cannot be answered gives a refusal, `reported` where the fault has been reported already.

type Refusal<Reply> = Extract<Reply, { readonly ok: false }>;
const UNAVAILABLE = { ok: false, error: "unavailable" } as const;
type Unavailable = typeof UNAVAILABLE;

/** null where the person closed the picker. */
type PickedFolder =
  | { readonly ok: true; readonly path: string; readonly fileCount: number }
  | { readonly ok: true; readonly path: null };
type FolderRefusal = Refusal<FolderReply>;

const INVALID = { ok: false, error: "invalid", reported: true } as const;

function normalizeFolderReply(reply: FolderReply): PickedFolder | FolderRefusal {
  if (reply === null) return { ok: true, path: null };
  return "ok" in reply ? reply : { ok: true, ...reply };
}

const reportFailure = (error: unknown, site: string) =>
  reportHandledError(error, { site: isUnreadable(error) ? "data.folder-reply" : site });

/** Lets the person pick a folder, beginning at the suggested one. */
export async function pickFolder(
  source?: MivoBridge | null,
  suggested?: string,
): Promise<PickedFolder | FolderRefusal | Unavailable> {
  const bridge = bridgeOf(source);
  if (!bridge?.pickFolder) return UNAVAILABLE;
  try {
    const folder = normalizeFolderReply(await askBridge(bridge, folderRequests.pickFolder, suggested));
    if (folder.ok && folder.path !== null) notifyFolderPicked();
    return folder;
  } catch (error) {
    reportFailure(error, "data.pick-folder");
    return INVALID;
  }
}

/** What the person dropped, if it is a folder; it is as good as picked. */
export async function takeDroppedFolder(
  file: File,
  source?: MivoBridge | null,
): Promise<Extract<PickedFolder, { readonly path: string }> | FolderRefusal | Unavailable> {
  const bridge = bridgeOf(source);
  if (!bridge?.pathForFile || !bridge.droppedFolder) return UNAVAILABLE;
  try {
    const path = bridge.pathForFile(file);
    if (path === "") return { ok: false, error: "not_folder" };
    const folder = normalizeFolderReply(await askBridge(bridge, folderRequests.droppedFolder, path));
    if (folder.ok && folder.path === null) return { ok: false, error: "invalid" };
    if (folder.ok) notifyFolderPicked();
    return folder;
  } catch (error) {
    reportFailure(error, "data.inspect-drop");
    return INVALID;
  }
}

/** Whether the person dropped a file or a folder, and where it lies. */
export async function classifyDroppedItem(
  file: File,
  source?: MivoBridge | null,
): Promise<
  { readonly ok: true; readonly kind: "file" | "folder"; readonly path: string } | { readonly ok: false }
> {
  const bridge = bridgeOf(source);
  if (!bridge?.pathForFile || !bridge.inspectFolder) return { ok: false };
  try {
    const path = bridge.pathForFile(file);
    if (path === "") return { ok: false };
    const folder = normalizeFolderReply(await askBridge(bridge, folderRequests.inspectFolder, path));
    if (folder.ok)
      return folder.path === null ? { ok: false } : { ok: true, kind: "folder", path: folder.path };
    return folder.error === "not_folder" ? { ok: true, kind: "file", path } : { ok: false };
  } catch (error) {
    reportFailure(error, "data.classify-drop");
    return { ok: false };
  }
}

/** Opens a folder in the system's file manager. */
export async function openFolder(
  path: string,
  source?: MivoBridge | null,
): Promise<OpenFolderReply | Unavailable> {
  const bridge = bridgeOf(source);
  if (!bridge?.openFolder) return UNAVAILABLE;
  try {
    return await askBridge(bridge, folderRequests.openFolder, path);
  } catch (error) {
    reportHandledError(error, { site: "data.open-folder" });
    return INVALID;
  }
}

/** Whether there is no such folder any more, as far as that can be told. */
export async function isFolderGone(path: string): Promise<boolean> {
  const bridge = bridgeOf();
  if (!bridge?.inspectFolder) return false;
  try {
    const folder = normalizeFolderReply(await askBridge(bridge, folderRequests.inspectFolder, path));
    return !folder.ok && folder.error === "unreadable";
  } catch (error) {
    reportFailure(error, "data.open-folder");
    return false;
  }
}

/** Whether the folder lies on another computer, where no coworker can work. */
export async function isNetworkFolder(path: string): Promise<boolean> {
  if (isUnsafeLocalPath(path)) return true;
  const bridge = bridgeOf();
  if (!bridge?.networkFolder) return false;
  try {
    return await askBridge(bridge, folderRequests.networkFolder, path);
  } catch (error) {
    reportHandledError(error, { site: "data.network-folder" });
    return false;
  }
}

type Documents = Extract<NonNullable<PickDocumentsReply>, { readonly ok: true }>["documents"];

/** Lets the person pick files and folders; none when the picker was closed. */
export async function pickDocuments(
  source?: MivoBridge | null,
): Promise<
  | { readonly ok: true; readonly documents: Documents | readonly [] }
  | Refusal<PickDocumentsReply>
  | Unavailable
> {
  const bridge = bridgeOf(source);
  if (!bridge?.pickDocuments) return UNAVAILABLE;
  try {
    return (await askBridge(bridge, folderRequests.pickDocuments)) ?? { ok: true, documents: [] };
  } catch (error) {
    reportHandledError(error, { site: "data.pick-documents" });
    return { ok: false, error: "invalid" };
  }
}

/** Whether this computer's rules let a coworker act without asking. */
export async function allowYolo(source?: MivoBridge | null): Promise<boolean> {
  const bridge = bridgeOf(source);
  try {
    return bridge?.allowYolo !== undefined && (await askBridge(bridge, folderRequests.allowYolo));
  } catch (error) {
    reportHandledError(error, { site: "data.allow-yolo" });
    return false;
  }
}
