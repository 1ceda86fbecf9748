import { memo, type ReactNode } from "react";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { useI18n } from "../../i18n/use-i18n";
import {
  ALL_PROJECTS_HASH,
  COWORKERS_HASH,
  coworkerHash,
  NEW_PROJECT_HASH,
  newChatHash,
  personalNewHash,
  projectHash,
  SETTINGS_HASH,
} from "../../router/hashes";
import { navigate } from "../../router/router";
import { useAccountIdentity } from "../../stores/account";
import type { StatusDescriptor } from "../../stores/session-status";
import { Avatar } from "../../ui/avatar";
import { IconButton } from "../../ui/button";
import { Icon } from "../../ui/icon";
import { NavLink } from "../../ui/nav-link";
import { initialOf } from "../../ui/page-classes";
import { type SidebarChat, type SidebarCoworker, useRowStatus, useSidebarProjects } from "./destinations";

const ROW =
  "flex min-w-0 items-center gap-space-10 rounded-md px-space-10 text-small transition-colors duration-(--duration-fast) ease-out";
/** Lines a chat up with the name of its coworker, past the picture. */
const UNDER_NAME = "pl-[calc(2*var(--spacing-space-10)+var(--spacing-avatar-sm))]";
const look = (current: boolean) =>
  current ? "bg-raised text-primary" : "text-secondary hover:bg-raised hover:text-primary";

const BAR_TONES = {
  working: "bg-success animate-pulse motion-reduce:animate-none",
  needs: "bg-accent-indicator",
  stalled: "bg-accent-indicator animate-pulse motion-reduce:animate-none",
  stopped: "bg-danger",
  neutral: "",
} as const;

interface ChatRowProps {
  readonly chat: SidebarChat;
  readonly currentChat: string | null;
}

const SidebarChatRow = memo(function SidebarChatRow({ chat, currentChat }: ChatRowProps) {
  const status = useRowStatus([chat, ...chat.others].map(({ sessionId }) => sessionId));
  return (
    <>
      <ChatLinkRow chat={chat} current={chat.id === currentChat} status={status} />
      {chat.others.map((other) => (
        <TeammateChatRow key={other.id} chat={other} current={other.id === currentChat} />
      ))}
    </>
  );
});

interface ChatLinkRowProps {
  readonly chat: SidebarChat;
  readonly current: boolean;
}

/** A teammate's own chat in a thread is listed for as long as the person has to answer there, or does. */
function TeammateChatRow(row: ChatLinkRowProps) {
  const status = useRowStatus([row.chat.sessionId]);
  return row.current || status?.tone === "needs" ? <ChatLinkRow {...row} status={status} /> : null;
}

function ChatLinkRow({
  chat,
  current,
  status,
}: ChatLinkRowProps & { readonly status: StatusDescriptor | null }) {
  const { text } = useI18n();
  const label = status && text(status.key);
  return (
    <li className="relative">
      <NavLink
        href={chat.href}
        track="shell.open.chat"
        title={chat.title}
        current={current}
        className={`h-sidebar-row-sm phone:h-control-lg ${ROW} ${UNDER_NAME} ${look(current)}`}
      >
        {status && label && (
          <span
            role="img"
            aria-label={label}
            title={label}
            className={`absolute left-space-20 h-bar-length w-bar-width rounded-full ${BAR_TONES[status.tone]}`}
          />
        )}
        <span className="truncate">{chat.title}</span>
      </NavLink>
    </li>
  );
}

interface ChatGroupProps {
  readonly name: string;
  readonly picture: ReactNode;
  /** What the person may want to know of it besides the name. */
  readonly title?: string;
  /** Where the person sees and changes what holds in all of its chats. */
  readonly page: { readonly track: MessageKey; readonly hash: string; readonly current: boolean };
  readonly chats: readonly SidebarChat[];
  readonly currentChat: string | null;
  /** Begins another chat of the group. */
  readonly begin: { readonly label: string; readonly track: MessageKey; readonly hash: string };
}

function ChatGroup({ name, picture, title, page, chats, currentChat, begin }: ChatGroupProps) {
  return (
    <li>
      <div
        className={`flex h-sidebar-row items-center gap-space-10 rounded-md pl-space-10 font-semibold text-small phone:h-control-lg ${page.current ? "bg-raised" : ""}`}
      >
        <NavLink
          href={page.hash}
          track={page.track}
          current={page.current}
          label={name}
          title={title}
          className="flex h-full min-w-0 flex-1 items-center gap-space-10"
        >
          {picture}
          <span className="min-w-0 flex-1 truncate">{name}</span>
        </NavLink>
        <IconButton
          icon="plus"
          label={begin.label}
          track={begin.track}
          onClick={() => navigate(begin.hash)}
        />
      </div>
      <ul className="flex flex-col gap-space-2">
        {chats.map((chat) => (
          <SidebarChatRow
            key={chat.id}
            chat={chat}
            currentChat={[chat, ...chat.others].some(({ id }) => id === currentChat) ? currentChat : null}
          />
        ))}
      </ul>
    </li>
  );
}

const GROUP_LIST = "flex flex-col gap-space-8";
const HEADING = "flex h-sidebar-row items-center pl-space-10 text-caption text-secondary phone:h-control-lg";

function ProjectList({ currentChat, currentPage }: Omit<CoworkerListProps, "coworkers">) {
  const { text } = useI18n();
  const projects = useSidebarProjects();
  return (
    <section>
      <div className={HEADING}>
        <h2 className="min-w-0 flex-1 truncate">
          <NavLink href={ALL_PROJECTS_HASH} track="sidebar.allProjects" title={text("sidebar.allProjects")}>
            {text("sidebar.projectGroup")}
          </NavLink>
        </h2>
        <IconButton
          icon="folder-plus"
          label={text("newProject.title")}
          track="newProject.title"
          onClick={() => navigate(NEW_PROJECT_HASH)}
        />
      </div>
      <ul className={GROUP_LIST}>
        {projects.map(({ id, name, folder, chats }) => (
          <ChatGroup
            key={id}
            name={name}
            title={folder}
            page={{ track: "shell.open.project", hash: projectHash(id), current: id === currentPage }}
            picture={
              <span className="flex size-avatar-sm shrink-0 items-center justify-center text-secondary">
                <Icon name="folder" size={16} />
              </span>
            }
            chats={chats}
            currentChat={currentChat}
            begin={{
              label: text("newChat.threadHeading", { project: name }),
              track: "newChat.threadHeading",
              hash: newChatHash(id, ""),
            }}
          />
        ))}
      </ul>
    </section>
  );
}

interface CoworkerListProps {
  readonly coworkers: readonly SidebarCoworker[];
  readonly currentChat: string | null;
  /** The coworker or project whose own page shows. */
  readonly currentPage: string | null;
}

/** The chats with the person's coworkers, in their projects and outside them. */
export function CoworkerList({ coworkers, currentChat, currentPage }: CoworkerListProps) {
  const { text } = useI18n();
  if (coworkers.length === 0) return null;
  return (
    <div className="flex flex-col gap-space-12">
      <ProjectList currentChat={currentChat} currentPage={currentPage} />
      <section>
        <div className={HEADING}>
          <h2 className="min-w-0 flex-1 truncate">{text("sidebar.personal")}</h2>
          <IconButton
            icon="users"
            label={text("sidebar.coworkers")}
            track="sidebar.coworkers"
            availableReadOnly
            onClick={() => navigate(COWORKERS_HASH)}
          />
        </div>
        <ul className={GROUP_LIST}>
          {coworkers.map(({ id, name, chats }) => (
            <ChatGroup
              key={id}
              name={name}
              picture={<Avatar initial={initialOf(name)} size="sm" />}
              page={{ track: "shell.open.coworker", hash: coworkerHash(id), current: id === currentPage }}
              chats={chats}
              currentChat={currentChat}
              begin={{
                label: text("sidebar.newPersonalChatWith", { agent: name }),
                track: "sidebar.newPersonalChatWith",
                hash: personalNewHash(id),
              }}
            />
          ))}
        </ul>
      </section>
    </div>
  );
}

interface AccountRowProps {
  readonly current: boolean;
  /** Only the picture, for the collapsed sidebar. */
  readonly tile?: boolean;
}

export function AccountRow({ current, tile = false }: AccountRowProps) {
  const { text } = useI18n();
  const { email, picture } = useAccountIdentity();
  const label = text("sidebar.account");
  const avatar = <Avatar initial={initialOf(email ?? label)} size={tile ? "md" : "sm"} picture={picture} />;
  return (
    <NavLink
      href={SETTINGS_HASH}
      track="sidebar.account"
      current={current}
      {...(tile && { label, title: label })}
      className={
        tile
          ? `flex size-rail-tile items-center justify-center rounded-md ${look(current)}`
          : `h-sidebar-row phone:h-control-lg ${ROW} ${look(current)}`
      }
    >
      {avatar}
      {!tile && label}
    </NavLink>
  );
}
