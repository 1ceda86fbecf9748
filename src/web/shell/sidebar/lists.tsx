import { useI18n } from "../../i18n/use-i18n";
import { NEW_PROJECT_HASH } from "../../router/hashes";
import { type CurrentRoute, navigate } from "../../router/router";
import { useTablesLoaded } from "../../stores/loaded";
import { IconButton } from "../../ui/button";
import { SyncStatusLine } from "../sync-status";
import type { SidebarDestinations } from "./destinations";
import { CoworkerList, ProjectList, SidebarGroup } from "./groups";
import { ChatRows } from "./rows";

interface SidebarListsProps {
  readonly model: SidebarDestinations;
  readonly route: CurrentRoute;
}

export const currentChatOf = (route: CurrentRoute): string | null =>
  route.name === "chat" ? route.sessionId : null;

export function currentPageOf(route: CurrentRoute): string | null {
  if (route.name === "coworker" || route.name === "trained-task") return route.coworkerId;
  return route.name === "project" ? route.projectId : null;
}

const EMPTY_LINE = "px-space-10 py-space-4 text-caption text-secondary text-pretty";

export function PinnedGroup({ model, route }: SidebarListsProps) {
  if (model.pinned.length === 0) return null;
  return (
    <SidebarGroup group="pinned" label="sidebar.pinnedGroup">
      <ChatRows rows={model.pinned} currentChat={currentChatOf(route)} />
    </SidebarGroup>
  );
}

export function NoProjectsLine() {
  const { text } = useI18n();
  return (
    <p className={EMPTY_LINE}>
      {text("sidebar.projects.empty.title")} {text("sidebar.projects.empty.body")}
    </p>
  );
}

/** All the person's chats, by where and with whom they are. */
export function SidebarLists({ model, route }: SidebarListsProps) {
  const { text } = useI18n();
  const hasLoaded = useTablesLoaded(["projects"]);
  const place = { currentChat: currentChatOf(route), currentPage: currentPageOf(route) };
  const addProject = (
    <IconButton
      icon="folder-plus"
      label={text("newProject.title")}
      track="newProject.title"
      onClick={() => navigate(NEW_PROJECT_HASH)}
      className="size-sidebar-row-sm!"
    />
  );
  return (
    <div className="flex flex-col gap-space-16">
      <PinnedGroup model={model} route={route} />
      <SidebarGroup group="projects" label="sidebar.projectGroup" status={addProject}>
        {hasLoaded && model.projects.length === 0 ? (
          <NoProjectsLine />
        ) : (
          <ProjectList projects={model.projects} {...place} />
        )}
      </SidebarGroup>
      {model.coworkers.length > 0 && (
        <SidebarGroup group="teammates" label="sidebar.personal" status={<SyncStatusLine />}>
          <CoworkerList coworkers={model.coworkers} {...place} />
        </SidebarGroup>
      )}
    </div>
  );
}
