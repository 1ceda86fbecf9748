import type { ReactNode } from "react";
import { useI18n } from "../i18n/use-i18n";
import { navigate } from "../router/router";
import { appLifecycle, confirmLifecycle, tellPartial } from "../runtime/lifecycle";
import { findProject, getChats } from "../stores/records";
import { useManageFailedDialog } from "../ui/manage-failed";
import type { MenuEntry } from "../ui/menu-items";

interface ProjectActions {
  readonly items: (projectId: string) => readonly MenuEntry[];
  /** Brings an archived project back; whether it is done. */
  readonly restore: (projectId: string) => Promise<boolean>;
  readonly dialog: ReactNode;
}

/** Puts whole projects away, or takes them out of Mivo. */
export function useProjectActions(): ProjectActions {
  const { text } = useI18n();
  const { ask, dialog } = useManageFailedDialog();
  const projectOf = (projectId: string) => findProject(projectId)?.value;

  async function archive(projectId: string): Promise<void> {
    const { state } = await appLifecycle("project", "archive", projectId);
    const project = projectOf(projectId)?.name ?? "";
    const confirm = "project.menu.archive";
    if (state === "confirm")
      ask({
        title: text("project.archive.title", { project }),
        body: text("project.archive.body", { project }),
        confirm: text(confirm),
        confirmTrack: confirm,
        run: () => confirmLifecycle("project", "archive", projectId),
      });
    if (state === "partial") tellPartial(projectId, () => void archive(projectId));
  }

  const restore = (projectId: string) => confirmLifecycle("project", "restore", projectId);
  async function restoreHere(projectId: string): Promise<void> {
    if (!(await restore(projectId))) tellPartial(projectId, () => void restoreHere(projectId));
  }

  function remove(projectId: string): void {
    const { name: project = "", folder = "" } = projectOf(projectId) ?? {};
    const count = getChats().filter(({ value }) => value.project_id === projectId).length;
    const confirm = "project.menu.remove";
    ask({
      title: text("project.remove.title", { project }),
      body: text("project.remove.body", { project, count, folder }),
      confirm: text(confirm),
      confirmTrack: confirm,
      danger: true,
      endsEdits: true,
      run: () => confirmLifecycle("project", "remove", projectId),
      done: () => navigate("#/needs-you"),
    });
  }

  return {
    items: (projectId) => [
      projectOf(projectId)?.archived
        ? {
            label: text("settings.archivedProjects.restore"),
            track: "settings.archivedProjects.restore",
            icon: "rotate-ccw",
            onSelect: () => void restoreHere(projectId),
          }
        : {
            label: text("project.menu.archive"),
            track: "project.menu.archive",
            icon: "archive",
            onSelect: () => void archive(projectId),
          },
      {
        label: text("project.menu.remove"),
        track: "project.menu.remove",
        icon: "x",
        tone: "danger",
        onSelect: () => remove(projectId),
      },
    ],
    restore,
    dialog,
  };
}
