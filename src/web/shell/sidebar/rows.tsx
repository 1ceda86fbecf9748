import { memo } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { coworkerHash, personalNewHash, SETTINGS_HASH } from "../../router/hashes";
import { navigate } from "../../router/router";
import { useAccountIdentity } from "../../stores/account";
import { Avatar } from "../../ui/avatar";
import { IconButton } from "../../ui/button";
import { NavLink } from "../../ui/nav-link";
import { initialOf } from "../../ui/page-classes";
import { type SidebarChat, type SidebarCoworker, useRowStatus } from "./destinations";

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
  readonly current: boolean;
}

const SidebarChatRow = memo(function SidebarChatRow({ chat, current }: ChatRowProps) {
  const { text } = useI18n();
  const status = useRowStatus(chat.sessionId);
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
});

interface CoworkerGroupProps {
  readonly coworker: SidebarCoworker;
  readonly currentChat: string | null;
}

function CoworkerGroupRow({ coworker: { id, name, chats }, currentChat }: CoworkerGroupProps) {
  const { text } = useI18n();
  return (
    <li>
      <div className="flex h-sidebar-row items-center gap-space-10 pl-space-10 font-semibold text-small phone:h-control-lg">
        <NavLink
          href={coworkerHash(id)}
          track="shell.open.coworker"
          label={name}
          title={name}
          className="flex h-full min-w-0 flex-1 items-center gap-space-10"
        >
          <Avatar initial={initialOf(name)} size="sm" />
          <span className="min-w-0 flex-1 truncate">{name}</span>
        </NavLink>
        <IconButton
          icon="plus"
          label={text("sidebar.newPersonalChatWith", { agent: name })}
          track="sidebar.newPersonalChatWith"
          onClick={() => navigate(personalNewHash(id))}
        />
      </div>
      <ul className="flex flex-col gap-space-2">
        {chats.map((chat) => (
          <SidebarChatRow key={chat.id} chat={chat} current={chat.id === currentChat} />
        ))}
      </ul>
    </li>
  );
}

interface CoworkerListProps {
  readonly coworkers: readonly SidebarCoworker[];
  readonly currentChat: string | null;
}

export const CoworkerList = ({ coworkers, currentChat }: CoworkerListProps) => (
  <ul className="flex flex-col gap-space-8">
    {coworkers.map((coworker) => (
      <CoworkerGroupRow key={coworker.id} coworker={coworker} currentChat={currentChat} />
    ))}
  </ul>
);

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
