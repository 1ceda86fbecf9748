// biome-ignore-all lint/a11y/useSemanticElements: the rows change their layout with the room they have, which no table does.
// biome-ignore-all lint/a11y/useFocusableInteractive: a row is nothing to press; what it holds is.
import type { MouseEvent, ReactNode } from "react";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { StatusBadge, type StatusTone } from "./badge";
import { Icon } from "./icon";
import { useListFocus } from "./list-focus";
import { NavLink } from "./nav-link";

interface ChatRowProps {
  readonly title: string;
  readonly href: string;
  /** The coworker's name. */
  readonly coworker: string;
  readonly badge: { readonly label: string; readonly tone: StatusTone } | null;
  readonly time: string | null;
  readonly kind?: "scheduled" | "chat";
  readonly actions?: ReactNode;
  /** Two lines in place of five columns. */
  readonly compact?: boolean;
}

/** One chat in a `TableSection`. */
export function ChatRow({ title, coworker, badge, time, actions, compact = false, ...link }: ChatRowProps) {
  const status = badge && <StatusBadge label={badge.label} tone={badge.tone} />;
  if (compact)
    return (
      <div
        role="row"
        className="flex items-center gap-space-8 border-subtle px-space-14 py-space-10 not-first:border-t"
      >
        <div role="cell" className="flex min-w-0 flex-1 flex-col gap-space-4">
          <ChatLink {...link} title={title} className="wrap-anywhere" />
          <span className="flex flex-wrap items-center gap-x-space-10 gap-y-space-4 text-caption text-secondary">
            <span className="min-w-0 truncate">{coworker}</span>
            {time !== null && <span>{time}</span>}
            {status}
          </span>
        </div>
        <div role="cell" className="flex shrink-0">
          {actions}
        </div>
      </div>
    );
  return (
    <div role="row" className="mivo-session border-subtle px-space-14 not-first:border-t hover:bg-raised">
      <div role="cell" className="flex min-w-0">
        <ChatLink {...link} title={title} className="truncate" />
      </div>
      <div role="cell" title={coworker} className="truncate text-secondary text-small">
        {coworker}
      </div>
      <div role="cell" className="flex min-w-0">
        {status}
      </div>
      {time !== null && (
        <div role="cell" title={time} className="truncate text-right text-caption text-secondary">
          {time}
        </div>
      )}
      <div role="cell" className="col-start-5 flex justify-end">
        {actions}
      </div>
    </div>
  );
}

interface ChatLinkProps extends Pick<ChatRowProps, "title" | "href" | "kind"> {
  readonly className: string;
}

function ChatLink({ title, href, kind, className }: ChatLinkProps) {
  return (
    <NavLink
      href={href}
      track="shell.open.chat"
      title={title}
      className="mivo-touch flex min-w-0 items-center gap-space-6 rounded-sm font-semibold text-small hover:underline"
    >
      {kind === "scheduled" && <Icon name="clock" size={13} className="text-secondary" />}
      <span data-private="true" className={`min-w-0 ${className}`}>
        {title}
      </span>
    </NavLink>
  );
}

interface SearchResultRowProps {
  readonly href: string;
  readonly onClick?: (event: MouseEvent<HTMLAnchorElement>) => void;
  readonly title: string;
  readonly time: string;
  /** The words around what was found. */
  readonly snippet: ReactNode;
  readonly meta: string;
}

/** A found chat in a `TableSection` of messages; the whole row leads there. */
export function SearchResultRow({ href, onClick, title, time, snippet, meta }: SearchResultRowProps) {
  return (
    <li className="relative flex flex-col gap-space-2 px-space-14 py-space-12 has-focus-visible:outline-(length:--spacing-space-2) has-focus-visible:outline-focus-ring has-focus-visible:-outline-offset-2 hover:bg-raised">
      <span className="flex items-baseline gap-space-12">
        <NavLink
          href={href}
          track="shell.open.chat"
          onClick={onClick}
          className="min-w-0 flex-1 truncate font-semibold text-small outline-none after:absolute after:inset-0"
        >
          <span data-private="true">{title}</span>
        </NavLink>
        <span className="mivo-search-time shrink-0 text-caption text-secondary">{time}</span>
      </span>
      {snippet !== null && (
        <span data-private="true" className="wrap-anywhere line-clamp-2 text-small">
          {snippet}
        </span>
      )}
      <span className="flex min-w-0 text-caption text-secondary">
        <span title={meta} className="truncate">
          {meta}
        </span>
        <span className="mivo-search-phone-time shrink-0 whitespace-pre"> · {time}</span>
      </span>
    </li>
  );
}

interface TableSectionProps {
  readonly label: string;
  readonly children: ReactNode;
  /** A list of found messages in place of a table of chats. */
  readonly messages?: boolean;
  readonly busy?: boolean;
}

export function TableSection({ label, children, messages = false, busy }: TableSectionProps) {
  const list = useListFocus();
  const box = "overflow-hidden rounded-lg border border-subtle bg-surface";
  if (messages)
    return (
      // biome-ignore lint/a11y/noRedundantRoles: without its bullets Safari reads a list as plain text.
      <ul role="list" aria-label={label} aria-busy={busy} className={`divide-y divide-subtle ${box}`}>
        {children}
      </ul>
    );
  return (
    <div ref={list} role="table" aria-label={label} aria-busy={busy} className={box}>
      {children}
    </div>
  );
}

interface ColumnHeadersProps {
  readonly columns: readonly MessageKey[];
  /** Gives the columns of the rows below. */
  readonly className: string;
}

/** Heads the rows of a `TableSection` that end with a menu. */
export function ColumnHeaders({ columns, className }: ColumnHeadersProps) {
  const { text } = useI18n();
  return (
    <div role="row" className={`h-sidebar-row bg-sidebar text-caption text-secondary ${className}`}>
      {columns.map((key) => (
        <div key={key} role="columnheader" className="truncate">
          {text(key)}
        </div>
      ))}
      <div role="columnheader" className="sr-only">
        {text("coworkers.roster.column.actions")}
      </div>
    </div>
  );
}

/** A row of a `TableSection` whose link leads there from everywhere in it. */
export const LINKED_ROW_CLASSES =
  "relative min-h-row border-subtle py-space-10 text-small not-first:border-t has-[a:focus-visible]:outline-(length:--spacing-space-2) has-[a:focus-visible]:outline-focus-ring has-[a:focus-visible]:-outline-offset-2 hover:bg-raised";

/** Heads the chats of one folder or project. */
export function SectionRowHeader({ label }: { readonly label: string }) {
  return (
    <div role="row" className="border-subtle bg-sidebar not-first:border-t">
      <div
        role="columnheader"
        className="flex h-sidebar-row items-center gap-space-8 px-space-14 font-strong text-caption text-secondary"
      >
        <Icon name="folder" size={14} />
        <span className="truncate">{label}</span>
      </div>
    </div>
  );
}
