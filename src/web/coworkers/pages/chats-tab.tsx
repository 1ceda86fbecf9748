import { useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { chatHash } from "../../router/hashes";
import { listedChatTitle } from "../../stores/chat-title";
import { useChatsView, useProjects } from "../../stores/records";
import { useSessionStatus } from "../../stores/sessions";
import { useSessionHistories } from "../../sync/session-histories";
import { useRunBadge } from "../../tasks/views/run-badge";
import { StatusBadge } from "../../ui/badge";
import { Icon } from "../../ui/icon";
import type { IconName } from "../../ui/icons";
import { NavLink } from "../../ui/nav-link";
import { LIST_CARD_CLASSES } from "../../ui/page-classes";
import { coworkerChatGroups, isReadOnlyChat } from "../chat-groups";
import type { ProfileProps } from "./profile";

/** The coworker's chats, with what is going on in them. */
export function ChatsTab({ coworker: { id } }: ProfileProps) {
  const { text } = useI18n();
  const groups = coworkerChatGroups(id, useChatsView(), useProjects());
  const sessions = groups.flatMap(({ chats }) => chats.map(({ value }) => value.active_session_id));
  useSessionHistories({ statuses: sessions.join(), histories: "", failures: "" });
  if (groups.length === 0) return <p className="text-secondary">{text("profile.chats.empty")}</p>;
  return groups.map(({ project, chats }) => (
    <section key={chats[0]?.id} className="flex flex-col gap-space-12">
      <h2 className="wrap-anywhere font-strong text-subheading">
        {project ?? text("profile.chats.personal")}
      </h2>
      <ChatRowsList
        icon="message"
        rows={chats.map(({ id: chatId, value }) => ({
          id: chatId,
          activeSessionId: value.active_session_id,
          title: listedChatTitle(value, text),
          readOnly: isReadOnlyChat(value),
          detail: null,
        }))}
      />
    </section>
  ));
}

interface ListedChat {
  readonly id: string;
  readonly activeSessionId: string;
  readonly title: string;
  readonly readOnly: boolean;
  /** Stands in place of the time of a chat of which nothing is known. */
  readonly detail: string | null;
}

interface ChatRowsListProps {
  readonly icon: IconName;
  readonly rows: readonly ListedChat[];
}

export function ChatRowsList({ icon, rows }: ChatRowsListProps) {
  const [now] = useState(() => new Date());
  return (
    <ul className={LIST_CARD_CLASSES}>
      {rows.map((row) => (
        <ChatRowItem key={row.id} icon={icon} row={row} now={now} />
      ))}
    </ul>
  );
}

interface ChatRowItemProps {
  readonly icon: IconName;
  readonly row: ListedChat;
  readonly now: Date;
}

function ChatRowItem({ icon, row, now }: ChatRowItemProps) {
  const { text, formatWhen } = useI18n();
  const status = useSessionStatus(row.activeSessionId);
  const badge = useRunBadge(row.readOnly ? null : row.activeSessionId);
  const at = status?.last_event_at ?? status?.started_at;
  const detail = at === undefined ? row.detail : formatWhen(new Date(at), now);
  return (
    <li className="relative flex min-h-row items-center gap-space-12 px-space-14 py-space-10 text-small has-focus-visible:outline-(length:--spacing-space-2) has-focus-visible:outline-focus-ring has-focus-visible:-outline-offset-2 hover:bg-raised">
      <Icon name={icon} className="shrink-0 text-secondary" />
      <div className="flex min-w-0 flex-1 flex-col gap-space-2">
        <NavLink
          href={chatHash(row.id)}
          track="shell.open.chat"
          title={row.title}
          className="truncate font-semibold outline-none after:absolute after:inset-0"
        >
          {row.title}
        </NavLink>
        {detail && <span className="text-caption text-secondary">{detail}</span>}
      </div>
      {badge && <StatusBadge label={text(badge.key)} tone={badge.tone} />}
    </li>
  );
}
