/*
 * Draws the sidebar's chats as list rows. ChatRows takes the models, cuts a long list into blocks
 * and hands each to RowList, which makes a SidebarChatRow of every model. That one shows either
 * the title input or a ChatLine, and hangs the helpers and other chats of the row below it. What
 * comes with the model arrives through props, while drafts and renaming come from contexts, so
 * that they reach a memoized row whose props stay the same.
 */
import { SESSION_TITLE_MAX } from "@mivo/shared/runtime/protocol/ids";
import { memo, Suspense, useEffect, useRef } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { isSameDay } from "../../i18n/when";
import { chatHash } from "../../router/hashes";
import { retainFollowedSessions } from "../../sync/session-follower";
import { UnreadCount } from "../../ui/badge";
import { Icon } from "../../ui/icon";
import { useKeptFocus } from "../../ui/kept-focus";
import { lazyComponent } from "../../ui/lazy-component";
import { useListFocus } from "../../ui/list-focus";
import { NavLink } from "../../ui/nav-link";
import { TitleRenameInput } from "../../ui/title-rename-input";
import { rowBar, type SidebarRow } from "./destinations";
import { Near } from "./near";
import { useHasDraft, useRowEditing } from "./row-state";

// Each row says whose menu it opens.
export const CHAT_MENU = "chat:";
export const PROJECT_MENU = "project:";
/**
 * The id "c1" gives "chat:c1". For null it gives undefined rather than a bare prefix, so that
 * React leaves the attribute off and the row names no menu.
 */
const chatMenuRow = (chatId: string | null) => (chatId === null ? undefined : `${CHAT_MENU}${chatId}`);

export const LINE =
  "flex min-w-0 items-center gap-space-8 rounded-md text-small transition-colors duration-(--duration-fast) ease-out focus-visible:-outline-offset-2";
export const CHAT_LINE = `h-sidebar-row-sm phone:h-control-lg ${LINE}`;
/** Lines a chat up with the name that it stands below, past the picture. */
const UNDER_NAME = "pl-[calc(var(--spacing-space-10)+var(--spacing-avatar-sm)+var(--spacing-space-8))]";
/**
 * Deeper than UNDER_NAME by one space-10 and by what space-12 has over space-8.
 */
export const UNDER_CHAT =
  "pl-[calc(2*var(--spacing-space-10)+var(--spacing-avatar-sm)+var(--spacing-space-12))]";

export const rowLook = (current: boolean): string =>
  current ? "bg-raised text-primary" : "text-secondary hover:bg-raised hover:text-primary";

/**
 * The keys are also the tones that Bar accepts. "stalled" and "unread" share a colour and differ
 * by the pulse alone, which reduced motion takes away; then the label still tells them apart.
 */
const BAR_TONES = {
  working: "bg-success animate-pulse motion-reduce:animate-none",
  stalled: "bg-accent-indicator animate-pulse motion-reduce:animate-none",
  stopped: "bg-danger",
  unread: "bg-accent-indicator",
} as const;

interface BarProps {
  readonly tone: keyof typeof BAR_TONES;
  readonly label: string;
  readonly className?: string;
}

export const Bar = ({ tone, label, className = "" }: BarProps) => (
  <span
    role="img"
    aria-label={label}
    title={label}
    className={`h-bar-length w-bar-width shrink-0 rounded-full ${BAR_TONES[tone]} ${className}`}
  />
);

/** How much waits for the person there. */
export function NeedsCount({ value }: { readonly value: number }) {
  const { text } = useI18n();
  // Stands after the hook, which has to run at every drawing, also when the number goes to zero
  // and nothing shows.
  if (value <= 0) return null;
  const label = text("sidebar.chatBadge", { count: value });
  return (
    <span role="img" aria-label={label} title={label} className="flex shrink-0">
      <UnreadCount value={value} />
    </span>
  );
}

/** Comes with the markdown parser, for which the first screen does not wait. */
const HelperChatRow = lazyComponent(async () => (await import("./helper-row")).HelperChatRow);

interface SidebarChatRowProps {
  readonly row: SidebarRow;
  /**
   * Null also while the open chat is not in this row: RowList sees to that.
   */
  readonly currentChat: string | null;
}

/** A chat or a thread, with what goes on in it. */
export const SidebarChatRow = memo(function SidebarChatRow({ row, currentChat }: SidebarChatRowProps) {
  const { chatId, title, historySessions } = row;
  const editing = useRowEditing(chatId);
  const item = useRef<HTMLLIElement>(null);
  const isEditing = editing !== null;
  // A function, because the row's own link is not there while the input is. Afterwards it is the
  // first link in the item, ahead of those in the nested list.
  useKeptFocus(isEditing, () => item.current?.querySelector("a"));
  useEffect(() => {
    // The sessions are let go while the title is typed, and taken up again afterwards. What the
    // call returns goes to React as the cleanup. The dependency is a string, so a new model with
    // the same sessions does not start the effect anew.
    if (!isEditing && historySessions !== "") return retainFollowedSessions(historySessions);
  }, [isEditing, historySessions]);
  // Of three chats with the counts 0, 2 and 0, of which the third is open, the second and third
  // show. The open one can be found here because holdsChat looks through `others` too, before
  // RowList passes the id on.
  const shownOthers = row.others.filter((other) => other.count > 0 || other.chatId === currentChat);
  return (
    <li ref={item} data-menu-row={chatMenuRow(chatId)}>
      {editing ? (
        <div className={`${CHAT_LINE} ${UNDER_NAME}`}>
          <TitleRenameInput
            {...editing}
            title={title}
            maxLength={SESSION_TITLE_MAX}
            className="-ml-space-6 h-sidebar-row-sm flex-1 text-small phone:h-control"
          />
        </div>
      ) : (
        <ChatLine row={row} current={chatId !== null && chatId === currentChat} />
      )}
      {(row.helpers.length > 0 || shownOthers.length > 0) && (
        <ul>
          <Suspense>
            {row.helpers.map((helper) => (
              <HelperChatRow key={helper.id} helper={helper} agent={row.agent} />
            ))}
          </Suspense>
          {shownOthers.map((other) => (
            <li key={other.id} data-menu-row={chatMenuRow(other.chatId)}>
              <ChatLine row={other} current={other.chatId === currentChat} isBelow />
            </li>
          ))}
        </ul>
      )}
    </li>
  );
});

/** Tells the runs of one task apart. */
function RunTime({ at }: { readonly at: number }) {
  const { formatTime, formatShortDay } = useI18n();
  // Compared with the day of the drawing: a run of today shows its time, an earlier one its day.
  const date = new Date(at);
  return (
    <span className="shrink-0 text-caption text-secondary">
      {isSameDay(date, new Date()) ? formatTime(date) : formatShortDay(date)}
    </span>
  );
}

interface ChatLineProps {
  readonly row: SidebarRow;
  readonly current: boolean;
  /** Stands below the chat that it belongs to. */
  readonly isBelow?: boolean;
}

/**
 * SidebarChatRow leaves `isBelow` out for its own line, so that a helper's row is set in by its
 * model, while the chats nested under a row are set in by the flag.
 */
function ChatLine({ row, current, isBelow = row.isHelper }: ChatLineProps) {
  const { text } = useI18n();
  const { chatId, title, isUnread, schedule, ranAt, helpers, count, origin } = row;
  const hasDraft = useHasDraft(chatId);
  // An unread row can have a bar of another tone, such as "working", or none. Then the hidden text
  // at the end of the content says that it is unread, which otherwise only the bold title would
  // show.
  const bar = rowBar(row);
  const content = (
    <>
      {bar && <Bar tone={bar.tone} label={text(bar.label)} className="absolute left-space-20" />}
      <span
        data-private="true"
        className={`min-w-0 flex-1 truncate ${isUnread ? "font-semibold text-primary" : ""}`}
      >
        {title}
      </span>
      {ranAt !== null && <RunTime at={ranAt} />}
      {schedule !== null && (
        <span role="img" aria-label={schedule} title={schedule} className="flex shrink-0">
          <Icon name="clock" size={12} />
        </span>
      )}
      {hasDraft && <span className="shrink-0 text-caption text-secondary">{text("sidebar.draft")}</span>}
      {helpers.length > 0 && (
        <span
          role="img"
          aria-label={text("sidebar.helperCount", { count: helpers.length })}
          title={text("sidebar.helperCount", { count: helpers.length })}
          className="flex shrink-0 items-center gap-space-4 text-caption"
        >
          <Icon name="users" size={12} />
          {helpers.length}
        </span>
      )}
      <NeedsCount value={count} />
      {isUnread && bar?.tone !== "unread" && (
        <span className="sr-only">{text("project.channel.unread")}</span>
      )}
    </>
  );
  // `relative` is what the absolute bar is placed against. The bar takes no room in the line, so
  // titles start at the same place with and without one.
  const className = `relative pr-space-8 ${CHAT_LINE} ${isBelow ? `${UNDER_CHAT} text-caption` : UNDER_NAME}`;
  // Without a chat there is no address to go to, so the same content stands in a plain box, with
  // no link and no hover look.
  if (chatId === null) return <div className={`${className} text-secondary`}>{content}</div>;
  return (
    <NavLink
      href={chatHash(chatId)}
      track="shell.open.chat"
      title={origin ?? title}
      current={current}
      className={`${className} ${rowLook(current)}`}
    >
      {content}
    </NavLink>
  );
}

/**
 * The longest list that is drawn in one piece, and the size of the pieces of a longer one.
 */
const BLOCK = 40;

interface ChatRowsProps {
  readonly rows: readonly SidebarRow[];
  readonly currentChat: string | null;
}

export function ChatRows({ rows, currentChat }: ChatRowsProps) {
  if (rows.length <= BLOCK) return <RowList rows={rows} currentChat={currentChat} />;
  // 100 rows give Math.ceil(100 / 40) = 3 blocks, of 40, 40 and 20 rows; slice stops at the end of
  // the list by itself. The rows of a block are made only when Near calls the function inside it.
  // The block with the open chat is marked as needed.
  return Array.from({ length: Math.ceil(rows.length / BLOCK) }, (_, index) => {
    const shown = rows.slice(index * BLOCK, (index + 1) * BLOCK);
    return (
      // biome-ignore lint/suspicious/noArrayIndexKey: a block is a place, through which the rows move.
      <Near key={index} rows={shown.length} isNeeded={holdsChat(shown, currentChat)}>
        {() => <RowList rows={shown} currentChat={currentChat} />}
      </Near>
    );
  });
}

/**
 * Only a row that holds the open chat gets its id, the others get null. Going from one chat to
 * another thus changes this prop for the rows concerned alone, and memo can pass over those whose
 * model is the same object.
 */
function RowList({ rows, currentChat }: ChatRowsProps) {
  const list = useListFocus();
  return (
    <ul ref={list} className="flex flex-col gap-space-2 pt-space-2">
      {rows.map((row) => (
        <SidebarChatRow
          key={row.id}
          row={row}
          currentChat={holdsChat([row], currentChat) ? currentChat : null}
        />
      ))}
    </ul>
  );
}

/**
 * The check for null comes first because a row's own chatId can be null as well: without it, no
 * open chat would match every such row. Helpers are not searched.
 */
export const holdsChat = (rows: readonly SidebarRow[], chatId: string | null): boolean =>
  chatId !== null &&
  rows.some((row) => row.chatId === chatId || row.others.some((other) => other.chatId === chatId));
