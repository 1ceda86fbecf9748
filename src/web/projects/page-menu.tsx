/*
 * Gathers what a project's page needs for its menu. useProjectMenu joins the rename entry with the
 * folder entries and returns them with their dialogs and the folder action, and ProjectMenu only
 * draws the entries it is given.
 */
import type { ReactNode } from "react";
import { showFolder, showFolderKey, useProjectFolderMenu } from "../actions/folder-menu";
import { useRenameItem } from "../actions/rename-record";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { DropdownMenu } from "../ui/menu";
import type { MenuEntry } from "../ui/menu-items";

interface Project {
  readonly id: string;
  readonly name: string;
  readonly folder: string;
}

interface ProjectMenuState {
  /** What the button says that shows the project's folder. */
  readonly folderAction: MessageKey;
  readonly openFolder: () => void;
  readonly items: readonly MenuEntry[];
  /**
   * Whoever uses the hook must render these, or an entry that opens a dialog would show nothing.
   */
  readonly dialogs: ReactNode;
}

/** The folder has a button of its own beside the menu. */
const projectMenuItems = (
  rename: MenuEntry,
  items: readonly MenuEntry[],
  folderAction: MessageKey,
): readonly MenuEntry[] => [rename, ...items.filter(({ track }) => track !== folderAction)];

export function useProjectMenu({ id, name, folder }: Project): ProjectMenuState {
  // The same key labels the button and takes the matching entry out of the menu, so the folder
  // action is not offered twice.
  const folderAction = showFolderKey();
  const menu = useProjectFolderMenu();
  // The rename entry goes first in the menu, ahead of the folder entries.
  const rename = useRenameItem("projects", id, name);
  return {
    folderAction,
    openFolder: () => void showFolder(folder),
    items: projectMenuItems(rename.item, menu.projectItems(id, folder), folderAction),
    dialogs: (
      <>
        {menu.dialog}
        {rename.dialog}
      </>
    ),
  };
}

export function ProjectMenu({ name, items }: Pick<Project, "name"> & Pick<ProjectMenuState, "items">) {
  const { text } = useI18n();
  return (
    <DropdownMenu
      track="project.moreActions"
      label={text("project.moreActions")}
      menuLabel={name}
      items={items}
    />
  );
}
