/*
 * Lists the archived projects behind a settings row, and lets each be restored or removed. The
 * row's count and the dialog's list come from the same filtered hook, so they follow the project
 * store together. Restoring goes through the shared project actions, and nothing here edits the
 * list: a project leaves it when the store no longer has it as archived.
 */
import { useState } from "react";
import { useProjectActions } from "../actions/projects";
import { useI18n } from "../i18n/use-i18n";
import { projectHash } from "../router/hashes";
import { useProjects } from "../stores/records";
import { Button } from "../ui/button";
import { useListFocus } from "../ui/list-focus";
import { DropdownMenu } from "../ui/menu";
import { NavLink } from "../ui/nav-link";
import { LIST_CARD_CLASSES } from "../ui/page-classes";
import { SettingsDialogRow } from "../ui/settings-dialog";
import { SettingsRow } from "../ui/settings-row";
import { SettingsSaveFailedLine } from "./save-notice";

/**
 * Filters on each call and returns a new array each time, so the result should not serve as an
 * effect dependency.
 */
const useArchivedProjects = () => useProjects().filter(({ value }) => value.archived);

export function ArchivedProjectsRow() {
  const { text } = useI18n();
  // Zero shows the "none" text in place of the digit; three archived projects show "3".
  const count = useArchivedProjects().length;
  return (
    <SettingsDialogRow
      message="settings.archivedProjects.title"
      icon="archive"
      value={count === 0 ? text("settings.archivedProjects.none") : String(count)}
      width="wide"
    >
      <ArchivedProjects />
    </SettingsDialogRow>
  );
}

function ArchivedProjects() {
  const { text } = useI18n();
  const projects = useArchivedProjects();
  // Supplies three things used below: the restore call, the menu items, of which only the one
  // tracked as "project.menu.remove" is kept, and a dialog element that has to be rendered for it
  // to appear.
  const actions = useProjectActions();
  // Id of the project being restored, or null. One id is enough because only one restore runs at a
  // time: its own button is busy and those of the other rows are disabled.
  const [restoring, setRestoring] = useState<string | null>(null);
  const [hasFailed, setHasFailed] = useState(false);

  async function restore(projectId: string) {
    setRestoring(projectId);
    // The action answers with a truthy value on success. The flag is set only after the answer, so
    // an earlier failure line stays during a retry and goes when that retry succeeds. It is one
    // flag for the whole list, not one per project.
    setHasFailed(!(await actions.restore(projectId)));
    // Frees the other rows again, after success and failure alike.
    setRestoring(null);
  }
  return (
    <div ref={useListFocus()} className="contents">
      {projects.length === 0 ? (
        <p className="text-secondary">{text("settings.archivedProjects.empty")}</p>
      ) : (
        <ul className={LIST_CARD_CLASSES}>
          {projects.map(({ id, value: { name, folder } }) => (
            <li key={id}>
              <SettingsRow
                icon="folder"
                label={
                  <NavLink href={projectHash(id)} track="shell.open.project" className="hover:underline">
                    {name}
                  </NavLink>
                }
                detail={
                  <span title={folder} className="block truncate">
                    {folder}
                  </span>
                }
              >
                <DropdownMenu
                  variant="ghost"
                  track="settings.archivedProjects.more"
                  label={text("settings.archivedProjects.more", { project: name })}
                  items={actions.items(id).filter(({ track }) => track === "project.menu.remove")}
                />
                <Button
                  variant="secondary"
                  size="sm"
                  track="settings.archivedProjects.restore"
                  busy={restoring === id}
                  disabled={restoring !== null && restoring !== id}
                  keepFocusWhileBusy
                  onClick={() => void restore(id)}
                >
                  {text("settings.archivedProjects.restore")}
                </Button>
              </SettingsRow>
            </li>
          ))}
        </ul>
      )}
      {hasFailed && <SettingsSaveFailedLine />}
      {actions.dialog}
    </div>
  );
}
