import { type ReactNode, useEffect, useState } from "react";
import { featureOff } from "../device/bridge";
import { isMac, isUnsafeLocalPath, isWindowsPlatform } from "../device/platform";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { isFolderGone, isNetworkFolder, openFolder } from "../runtime/folders";
import { findProject } from "../stores/records";
import { clipboardWriter, copyToClipboard } from "../ui/clipboard";
import type { MenuEntry } from "../ui/menu-items";
import { dismissToastsByTitle, showErrorToast } from "../ui/toasts";
import { useProjectActions } from "./projects";

/** How the system calls its file manager. */
export function showFolderKey(): MessageKey {
  if (isWindowsPlatform()) return "sidebar.showExplorer";
  return isMac() ? "sidebar.showFinder" : "sidebar.showFileManager";
}

const FAILED = { key: "errors.folder.title" } as const;

/** Says why something with a folder did not work; without a reason it did, and earlier failures are forgotten. */
function showFolderResult(reason: MessageKey | null, retry: () => void): void {
  if (reason === null) dismissToastsByTitle(FAILED.key);
  else showErrorToast(FAILED, { detail: { key: reason }, retry, report: { code: reason } });
}

/** Shows a folder in the system's file manager. */
export async function showFolder(path: string, { tellsNetwork = false } = {}): Promise<void> {
  const reply = await openFolder(path);
  const failure = async () => {
    if (tellsNetwork && (await isNetworkFolder(path))) return "errors.folder.network";
    if (await isFolderGone(path)) return "errors.folder.moved";
    return !reply.ok && reply.error === "refused" ? "errors.folder.refused" : "errors.folder.openFailed";
  };
  showFolderResult(reply.ok ? null : await failure(), () => void showFolder(path, { tellsNetwork }));
}

async function copyFolderPath(path: string): Promise<void> {
  const isCopied = await copyToClipboard(path, clipboardWriter());
  showFolderResult(isCopied ? null : "sidebar.copyFolderFailed", () => void copyFolderPath(path));
}

interface ProjectFolderMenu {
  /** None for a project that is gone. */
  readonly project: (projectId: string) => readonly MenuEntry[];
  readonly projectItems: (projectId: string, folder: string) => readonly MenuEntry[];
  readonly dialog: ReactNode;
}

/** What can be done with a project and its folder from wherever it is listed. */
export function useProjectFolderMenu(): ProjectFolderMenu {
  const { text } = useI18n();
  const actions = useProjectActions();
  const showKey = showFolderKey();
  const projectItems = (projectId: string, folder: string): readonly MenuEntry[] => [
    ...(featureOff("openLocally")
      ? []
      : [
          {
            label: text(showKey),
            track: showKey,
            icon: "folder" as const,
            onSelect: () => void showFolder(folder, { tellsNetwork: true }),
          },
        ]),
    {
      label: text("sidebar.copyFolderPath"),
      track: "sidebar.copyFolderPath",
      icon: "file",
      onSelect: () => void copyFolderPath(folder),
    },
    ...actions.items(projectId),
  ];
  return {
    project(projectId) {
      const project = findProject(projectId);
      return project ? projectItems(projectId, project.value.folder) : [];
    },
    projectItems,
    dialog: actions.dialog,
  };
}

/** Whether the folder lies on another computer, as far as that is known. */
export function useNetworkFolder(path: string): boolean {
  const [found, setFound] = useState<string | null>(null);
  useEffect(() => {
    let isCurrent = true;
    void isNetworkFolder(path).then((isNetwork) => {
      if (isCurrent) setFound(isNetwork ? path : null);
    });
    return () => {
      isCurrent = false;
    };
  }, [path]);
  return isUnsafeLocalPath(path) || found === path;
}
