/*
 * Shows the threads of a project with a search field, a filter and a row for each, and follows the
 * sessions behind the first of them. The filter and the search are local state, from which
 * `findThreads` derives the shown rows on each render. The first `FOLLOWED` of these go to
 * `useFollowedThreads`, which finds their active sessions in the chats store and retains them
 * until they change or the tab goes. The rows share one `now` for their times.
 */
import { useCallback, useEffect, useMemo, useState } from "react";
import { markdownPlainText } from "../chat/markdown/plain-text";
import { useStoreSelector } from "../hooks/use-store";
import { useI18n } from "../i18n/use-i18n";
import type { ThreadRow } from "../needs-you/thread-rows";
import { chatHash } from "../router/hashes";
import { navigate } from "../router/router";
import { chatsStore } from "../stores/records";
import { retainFollowedSessions } from "../sync/session-follower";
import { Avatar } from "../ui/avatar";
import { StatusBadge } from "../ui/badge";
import { EmptyState } from "../ui/empty-state";
import { SearchField } from "../ui/field";
import { Icon } from "../ui/icon";
import { NavLink } from "../ui/nav-link";
import { NearRows } from "../ui/near-rows";
import { CARD_CLASSES, initialOf } from "../ui/page-classes";
import { Select } from "../ui/select";
import { findThreads, THREAD_FILTERS, type ThreadFilter, threadFilterOf } from "./tabs";

interface ProjectThreadsTabProps {
  /**
   * Must come in the order in which they are to stand: the tab filters them but does not sort.
   */
  readonly threads: readonly ThreadRow[];
}

/**
 * The options follow the order in which `THREAD_FILTERS` defines its keys.
 */
const FILTERS = Object.keys(THREAD_FILTERS) as readonly ThreadFilter[];
/** As many faces as a row has room for. */
const FACES = 4;
/** More of a text than one line shows. */
const PREVIEWED = 400;
/** More threads than anybody sees at once: to follow a session is to read what was said there. */
const FOLLOWED = 30;

/** The conversations of a project, the latest first. */
export function ProjectThreadsTab({ threads }: ProjectThreadsTabProps) {
  const { text } = useI18n();
  const [filter, setFilter] = useState<ThreadFilter>("all");
  const [search, setSearch] = useState("");
  // Taken once at mounting, so that all rows measure from the same moment and get the same object
  // on each render.
  const [now] = useState(() => new Date());
  const shown = findThreads(threads, filter, search);
  // Stands before the early return because hooks must run in the same order on each render. It
  // takes the shown threads, so another filter or search changes what is followed: of 45 matches,
  // the first 30.
  useFollowedThreads(shown.slice(0, FOLLOWED));
  // Only for a project without threads. Where the search or filter merely finds none, the controls
  // have to stay so that they can be changed.
  if (threads.length === 0)
    return (
      <EmptyState
        tone="dashed"
        icon={<Icon name="message" />}
        title={text("project.teammates.threads", { count: 0 })}
      />
    );
  // The number in each option is counted over all threads without the search, so it can be higher
  // than the number of rows below.
  return (
    <div className="flex flex-col gap-space-16">
      <div className="flex flex-wrap items-center gap-space-12">
        <SearchField
          label={text("project.channel.search")}
          value={search}
          onChange={setSearch}
          clearOnEscape
        />
        <Select
          label={text("project.channel.show")}
          track="project.channel.show"
          value={filter}
          filters={filter !== "all"}
          availableReadOnly
          onChange={(value) => setFilter(threadFilterOf(value))}
        >
          {FILTERS.map((one) => (
            <option key={one} value={one}>
              {text("project.channel.filterOption", {
                filter: text(`project.channel.${one}`),
                count: threads.filter(THREAD_FILTERS[one]).length,
              })}
            </option>
          ))}
        </Select>
      </div>
      {shown.length === 0 ? (
        <p role="status" className="text-secondary">
          {text("project.channel.empty")}
        </p>
      ) : (
        <div className={`${CARD_CLASSES} overflow-hidden`}>
          <NearRows
            lines={shown}
            list={text("project.channel.threads")}
            draw={(thread) => <ProjectThreadRow key={thread.id} thread={thread} now={now} />}
          />
        </div>
      )}
    </div>
  );
}

/** Keeps what is said in the threads coming in while the person sees them. */
function useFollowedThreads(threads: readonly ThreadRow[]): void {
  // A string stays equal while the ids do, whereas `threads` is a new array on each render. This
  // keeps `sessionsOf` the same function until the ids or their order change.
  const threadIds = threads.map(({ id }) => id).join();
  const sessionsOf = useCallback(
    (chats: ReturnType<typeof chatsStore.getSnapshot>) => {
      const ids = new Set(threadIds.split(","));
      // Sorted and joined so that equal sessions give an equal string: "b" and "a" become "a,b" in
      // whatever order the chats stand. A change in the store that leaves the sessions alone then
      // does not start the effect again.
      return chats
        .filter(({ value }) => value.thread_id !== null && ids.has(value.thread_id))
        .map(({ value }) => value.active_session_id)
        .sort()
        .join();
    },
    [threadIds],
  );
  const sessions = useStoreSelector(chatsStore, sessionsOf);
  // React calls what this returns before the next run and at unmounting, which is where the
  // earlier sessions are let go.
  useEffect(() => retainFollowedSessions(sessions), [sessions]);
}

interface ProjectThreadRowProps {
  readonly thread: ThreadRow;
  readonly now: Date;
}

function ProjectThreadRow({ thread, now }: ProjectThreadRowProps) {
  const { text, formatWhen, formatList } = useI18n();
  const { title, chatId, latest, badge } = thread;
  // Who was removed has no name any more.
  const named = ({ id, name }: ThreadRow["lead"]) => ({ id, name: name === id ? "" : name });
  const lead = named(thread.lead);
  const participants = thread.participants.map(named);
  const nameOrNot = (name: string) => name || text("chat.team.unknownSender");
  // An archived thread is not marked as new even if it is unread, in keeping with the "unread"
  // filter.
  const isNew = thread.unread && !thread.archived;
  // While this holds, the second line says that work is going on instead of showing the preview.
  const isWorking = badge?.key === "status.working";
  // Cut before the conversion, so that a long message costs no more than its first 400 characters.
  // Markdown that the cut breaks lies near the end, usually past what the one truncated line
  // shows.
  const preview = useMemo(() => markdownPlainText(thread.preview.slice(0, PREVIEWED)), [thread.preview]);
  const titleClass = `truncate ${isNew ? "font-bold" : "font-normal"}`;
  // The link's `after:inset-0` stretches over the whole row, which is `relative` for that purpose,
  // so a click nearly anywhere opens the chat. The lead's avatar lies above it with `z-1` to show
  // its tooltip, and therefore needs a click handler of its own. Without a chat the title is plain
  // text and the avatar's click does nothing.
  return (
    <li className="relative flex items-center gap-space-12 p-space-14 has-focus-visible:outline-(length:--spacing-space-2) has-focus-visible:outline-focus-ring has-focus-visible:-outline-offset-2 has-[a]:hover:bg-raised">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the link that it lies on does the same for the keyboard. */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: as above. */}
      <span
        title={lead.name && text("project.channel.lead", { name: lead.name })}
        onClick={() => chatId !== null && navigate(chatHash(chatId))}
        className="z-1 flex cursor-pointer"
      >
        <Avatar initial={initialOf(lead.name)} />
      </span>
      <div className="flex min-w-0 flex-1 flex-col gap-space-2">
        {chatId === null ? (
          <span className={titleClass}>{title}</span>
        ) : (
          <NavLink
            href={chatHash(chatId)}
            track="shell.open.chat"
            className={`${titleClass} outline-none after:absolute after:inset-0`}
          >
            {title}
          </NavLink>
        )}
        <span className="truncate text-secondary text-small">
          {isWorking ? text("project.channel.working") : preview}
        </span>
      </div>
      {participants.length > 1 && (
        <span
          role="img"
          aria-label={text("project.channel.participants", {
            lead: nameOrNot(lead.name),
            names: formatList(participants.map(({ name }) => nameOrNot(name))),
          })}
          className="flex shrink-0 phone:hidden"
        >
          {participants.slice(0, FACES).map(({ id, name }) => (
            <span key={id} className="-ml-space-6 flex first:ml-0">
              <Avatar initial={initialOf(name)} size="pair" />
            </span>
          ))}
        </span>
      )}
      <div className="flex shrink-0 flex-col items-end gap-space-4">
        {latest && (
          <time dateTime={new Date(latest.at).toISOString()} className="text-caption text-secondary">
            {formatWhen(new Date(latest.at), now)}
          </time>
        )}
        {isNew && <span className="sr-only">{text("project.channel.unread")}</span>}
        {badge && <StatusBadge label={text(badge.key)} tone={badge.tone} />}
      </div>
    </li>
  );
}
