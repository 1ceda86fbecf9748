import { memo, type ReactNode, useState } from "react";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { useI18n } from "../../i18n/use-i18n";
import { coworkerRoute, newChatHash, personalNewHash, projectHash } from "../../router/hashes";
import { navigate } from "../../router/router";
import { Avatar } from "../../ui/avatar";
import { BaseButton, IconButton } from "../../ui/button";
import { Icon } from "../../ui/icon";
import { NavLink } from "../../ui/nav-link";
import { initialOf } from "../../ui/page-classes";
import type { SidebarCoworker, SidebarProject } from "./destinations";
import { Near } from "./near";
import { Bar, CHAT_LINE, ChatRows, holdsChat, LINE, NeedsCount, PROJECT_MENU } from "./rows";
import { type SidebarGroupName, useGroupCollapsed, useProjectCollapsed } from "./storage";

interface GroupHeadProps {
  /** What the fold is of. */
  readonly name: string;
  readonly picture: ReactNode;
  readonly isCollapsed: boolean;
  readonly track: MessageKey;
  readonly onToggle: () => void;
  readonly current?: boolean;
  readonly children: ReactNode;
}

/** A row with rows below it. Its picture gives way to the fold's arrow where the pointer or the keyboard is. */
function GroupHead({ name, picture, isCollapsed, track, onToggle, current, children }: GroupHeadProps) {
  const swap = "transition-opacity duration-(--duration-fast)";
  return (
    <div
      className={`group h-tile pr-space-8 pl-space-10 phone:h-control-lg ${LINE} ${current ? "bg-raised" : "hover:bg-raised"}`}
    >
      <BaseButton
        track={track}
        label={name}
        expanded={!isCollapsed}
        availableReadOnly
        onClick={onToggle}
        className="mivo-touch relative flex size-avatar-sm shrink-0 items-center justify-center rounded-sm text-secondary"
      >
        <span
          className={`flex group-focus-within:opacity-0 group-hover:opacity-0 pointer-coarse:opacity-0 ${swap}`}
        >
          {picture}
        </span>
        <span
          className={`absolute flex opacity-0 group-focus-within:opacity-100 group-hover:opacity-100 pointer-coarse:opacity-100 ${swap}`}
        >
          <Icon name={isCollapsed ? "chevron-right" : "chevron-down"} size={14} />
        </span>
      </BaseButton>
      {children}
    </div>
  );
}

/** Only where the pointer or the keyboard is, so that a long list stays calm. */
const ON_DEMAND =
  "opacity-0 group-focus-within:opacity-100 group-hover:opacity-100 pointer-coarse:opacity-100";
/** Until then the name has the room of the button. */
const BUTTON_ON_DEMAND = `size-sidebar-row-sm! -ml-[calc(var(--spacing-sidebar-row-sm)+var(--spacing-space-8))] group-focus-within:ml-0 group-hover:ml-0 pointer-coarse:ml-0 ${ON_DEMAND}`;

interface NewThreadActionProps {
  readonly project: SidebarProject;
  /** Only the sign, beside the project's name. */
  readonly compact?: boolean;
}

export function NewThreadAction({ project, compact = false }: NewThreadActionProps) {
  const { text } = useI18n();
  const label = text("project.channel.newThread");
  const look = compact
    ? `mivo-touch flex shrink-0 items-center justify-center rounded-md ${BUTTON_ON_DEMAND}`
    : `${CHAT_LINE} mt-space-2 w-full pl-space-10`;
  const content = (
    <>
      <span className="flex w-avatar-sm shrink-0 justify-center">
        <Icon name="plus" size={14} />
      </span>
      {!compact && label}
    </>
  );
  const names = compact ? { label, title: label } : {};
  if (!project.canStartThread)
    return (
      <BaseButton {...names} track="project.channel.newThread" disabled className={`${look} text-disabled`}>
        {content}
      </BaseButton>
    );
  return (
    <NavLink
      {...names}
      href={newChatHash(project.id, "")}
      track="project.channel.newThread"
      className={`${look} text-secondary hover:text-primary ${compact ? "hover:bg-sidebar" : "hover:bg-raised"}`}
    >
      {content}
    </NavLink>
  );
}

const GROUP_NAME =
  "-ml-space-6 flex h-full min-w-0 flex-1 items-center rounded-sm pl-space-6 font-semibold text-primary focus-visible:-outline-offset-2";

interface ProjectGroupProps {
  readonly project: SidebarProject;
  readonly currentChat: string | null;
  /** The person is on the project's own page. */
  readonly current: boolean;
}

/** A project's threads and chats. */
export const ProjectRows = ({ project, currentChat }: Pick<ProjectGroupProps, "project" | "currentChat">) =>
  project.rows.length === 0 ? (
    <NewThreadAction project={project} />
  ) : (
    <ChatRows rows={project.rows} currentChat={currentChat} />
  );

export const ProjectName = ({ project, current }: Pick<ProjectGroupProps, "project" | "current">) => (
  <NavLink
    href={projectHash(project.id)}
    track="shell.open.project"
    current={current}
    title={project.name}
    className={GROUP_NAME}
  >
    <span className="truncate">{project.name}</span>
  </NavLink>
);

const ProjectGroupRow = memo(function ProjectGroupRow({ project, currentChat, current }: ProjectGroupProps) {
  const { text } = useI18n();
  const { id, name, rows, needsYou, unreadThreads } = project;
  const { isCollapsed, toggle } = useProjectCollapsed(id);
  return (
    <li>
      <Near
        hasHead
        rows={isCollapsed ? 0 : Math.max(rows.length, 1)}
        isNeeded={current || currentChat !== null}
      >
        {() => (
          <>
            <div data-menu-row={`${PROJECT_MENU}${id}`}>
              <GroupHead
                name={name}
                picture={<Icon name="folder" size={15} />}
                isCollapsed={isCollapsed}
                track="shell.toggle.project"
                onToggle={toggle}
                current={current}
              >
                <ProjectName project={project} current={current} />
                {isCollapsed && unreadThreads > 0 && (
                  <Bar tone="unread" label={text("sidebar.unreadThreads", { count: unreadThreads })} />
                )}
                <NewThreadAction project={project} compact />
                <NeedsCount value={needsYou} />
              </GroupHead>
            </div>
            {!isCollapsed && <ProjectRows project={project} currentChat={currentChat} />}
          </>
        )}
      </Near>
    </li>
  );
});

const GROUP_LIST = "flex flex-col gap-space-2";

interface Place {
  readonly currentChat: string | null;
  /** The project or coworker whose own page shows. */
  readonly currentPage: string | null;
}

interface ProjectListProps extends Place {
  readonly projects: readonly SidebarProject[];
}

export const ProjectList = ({ projects, currentChat, currentPage }: ProjectListProps) => (
  <ul className={GROUP_LIST}>
    {projects.map((project) => (
      <ProjectGroupRow
        key={project.id}
        project={project}
        currentChat={holdsChat(project.rows, currentChat) ? currentChat : null}
        current={project.id === currentPage}
      />
    ))}
  </ul>
);

interface CoworkerGroupProps {
  readonly coworker: SidebarCoworker;
  readonly currentChat: string | null;
  readonly current: boolean;
}

const CoworkerGroupRow = memo(function CoworkerGroupRow({
  coworker,
  currentChat,
  current,
}: CoworkerGroupProps) {
  const { text } = useI18n();
  const { id, name, rows } = coworker;
  const [isCollapsed, setIsCollapsed] = useState(false);
  const isUnread = rows.some((row) => row.isUnread);
  const openProfile = text("sidebar.openProfile", { agent: name });
  return (
    <li>
      <GroupHead
        name={name}
        picture={<Avatar initial={initialOf(name)} size="sm" />}
        isCollapsed={isCollapsed}
        track="sidebar.openProfile"
        onToggle={() => setIsCollapsed(!isCollapsed)}
        current={current}
      >
        <BaseButton
          track="sidebar.openProfile"
          label={openProfile}
          title={openProfile}
          availableReadOnly
          onClick={() => navigate(coworkerRoute(id))}
          className={`${GROUP_NAME} text-left`}
        >
          <span className="truncate">{name}</span>
        </BaseButton>
        {isCollapsed && isUnread && <Bar tone="unread" label={text("project.channel.unread")} />}
        <IconButton
          icon="plus"
          label={text("sidebar.newPersonalChatWith", { agent: name })}
          track="sidebar.newPersonalChatWith"
          onClick={() => navigate(personalNewHash(id))}
          className={BUTTON_ON_DEMAND}
        />
        <NeedsCount value={rows.reduce((sum, { count }) => sum + count, 0)} />
      </GroupHead>
      {!isCollapsed && rows.length > 0 && <ChatRows rows={rows} currentChat={currentChat} />}
    </li>
  );
});

interface CoworkerListProps extends Place {
  readonly coworkers: readonly SidebarCoworker[];
}

/** The chats outside projects, by whom they are with. */
export const CoworkerList = ({ coworkers, currentChat, currentPage }: CoworkerListProps) => (
  <ul className={GROUP_LIST}>
    {coworkers.map((coworker) => (
      <CoworkerGroupRow
        key={coworker.id}
        coworker={coworker}
        currentChat={holdsChat(coworker.rows, currentChat) ? currentChat : null}
        current={coworker.id === currentPage}
      />
    ))}
  </ul>
);

interface SidebarGroupProps {
  readonly group: SidebarGroupName;
  readonly label: MessageKey;
  /** Stands beside the heading, also while the group is folded. */
  readonly status?: ReactNode;
  readonly children: ReactNode;
}

export function SidebarGroup({ group, label, status, children }: SidebarGroupProps) {
  const { text } = useI18n();
  const { isCollapsed, toggle } = useGroupCollapsed(group);
  return (
    <section aria-label={text(label)} className="flex flex-col">
      <div className="group flex h-sidebar-row-sm items-center phone:h-control-lg">
        <BaseButton
          track={label}
          expanded={!isCollapsed}
          availableReadOnly
          onClick={toggle}
          className="flex h-full min-w-0 flex-1 items-center gap-space-4 rounded-md pl-space-10 text-left font-semibold text-secondary text-sidebar-heading uppercase tracking-sidebar-heading hover:text-primary"
        >
          <span className="truncate">{text(label)}</span>
          <Icon
            name={isCollapsed ? "chevron-right" : "chevron-down"}
            size={12}
            className={isCollapsed ? "" : ON_DEMAND}
          />
        </BaseButton>
        {status}
      </div>
      {!isCollapsed && children}
    </section>
  );
}
