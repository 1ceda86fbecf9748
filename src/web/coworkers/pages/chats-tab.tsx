/*
 * Lists a coworker's chats in one card for each group, with the title, the time and a badge in
 * each row. The tab collects the active sessions of all its chats and hands them to
 * useSessionHistories in one call; each row then reads the status and badge of its own session. A
 * single start time is passed down to the rows, so they word their times against the same moment.
 */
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
import { NavLink } from "../../ui/nav-link";
import { NearRows } from "../../ui/near-rows";
import { CARD_CLASSES } from "../../ui/page-classes";
import { coworkerChatGroups, isReadOnlyChat } from "../chat-groups";
import type { ProfileProps } from "./profile";

/** The coworker's chats, with what is going on in them. */
export function ChatsTab({ coworker: { id } }: ProfileProps) {
  const { text } = useI18n();
  // Taken once when the tab mounts, so a later render does not give the rows a new date.
  const [now] = useState(() => new Date());
  const groups = coworkerChatGroups(id, useChatsView(), useProjects());
  // Chats without an active session stay in the list, and join turns them into empty parts: a,
  // null and b become "a,,b".
  const sessions = groups.flatMap(({ chats }) => chats.map(({ value }) => value.active_session_id));
  // Has to stand before the early return for an empty list, because hooks must run in the same
  // order on each render. The joined string also compares equal between renders as long as the
  // sessions are the same, which a new array would not.
  useSessionHistories({ statuses: sessions.join(), histories: "", failures: "" });
  if (groups.length === 0) return <p className="text-secondary">{text("profile.chats.empty")}</p>;
  let above = 0;
  return groups.map(({ project, chats }) => {
    const name = project ?? text("profile.chats.personal");
    // Counts the rows up to the end of this group, and the group's own are taken off again below
    // to get those before it. With groups of 3 and 5 chats, the first gets 3 - 3 = 0 and the
    // second 8 - 5 = 3.
    above += chats.length;
    return (
      <section key={chats[0]?.id} className="flex flex-col gap-space-12">
        <h2 className="wrap-anywhere font-strong text-subheading">{name}</h2>
        <div className={CARD_CLASSES}>
          <NearRows
            lines={chats}
            list={name}
            above={above - chats.length}
            draw={(chat) => <ChatRowItem key={chat.id} chat={chat} now={now} />}
          />
        </div>
      </section>
    );
  });
}

interface ChatRowItemProps {
  readonly chat: ReturnType<typeof useChatsView>[number];
  readonly now: Date;
}

function ChatRowItem({ chat: { id, value }, now }: ChatRowItemProps) {
  const { text, formatWhen } = useI18n();
  const status = useSessionStatus(value.active_session_id);
  // The hook runs for read-only chats too, with null in place of the session, since it must not be
  // called conditionally.
  const badge = useRunBadge(isReadOnlyChat(value) ? null : value.active_session_id);
  // A session without events yet shows when it started; without a status there is no time at all.
  const at = status?.last_event_at ?? status?.started_at;
  const title = listedChatTitle(value, text);
  // The row is the positioned parent of the link's after layer, which covers it whole. Without
  // relative here, the area that opens the chat would reach beyond the row.
  return (
    <li className="relative flex min-h-row items-center gap-space-12 px-space-14 py-space-10 text-small has-focus-visible:outline-(length:--spacing-space-2) has-focus-visible:outline-focus-ring has-focus-visible:-outline-offset-2 hover:bg-raised">
      <Icon name="message" className="shrink-0 text-secondary" />
      <div className="flex min-w-0 flex-1 flex-col gap-space-2">
        <NavLink
          href={chatHash(id)}
          track="shell.open.chat"
          title={title}
          className="truncate font-semibold outline-none after:absolute after:inset-0"
        >
          {title}
        </NavLink>
        {at !== undefined && (
          <span className="text-caption text-secondary">{formatWhen(new Date(at), now)}</span>
        )}
      </div>
      {badge && <StatusBadge label={text(badge.key)} tone={badge.tone} />}
    </li>
  );
}
