// biome-ignore-all lint/a11y/useSemanticElements: the rows change their layout with the room they have, which no table does.
// biome-ignore-all lint/a11y/useFocusableInteractive: a row is nothing to press; what it holds is.

import { type KeyboardEvent, useCallback, useMemo, useState } from "react";
import { useStoreSelector } from "../../hooks/use-store";
import { useI18n } from "../../i18n/use-i18n";
import { BrowseMarketplaceButton } from "../../marketplace/browse-button";
import { coworkerRoute } from "../../router/hashes";
import { calmStatusStore, useCalmChats, useCalmSessionList } from "../../stores/calm";
import { useTablesLoaded } from "../../stores/loaded";
import { useCoworkers, useProjects, useTrainedTasks } from "../../stores/records";
import type { getSessionStatuses } from "../../stores/sessions";
import { Avatar } from "../../ui/avatar";
import { StatusBadge } from "../../ui/badge";
import { Button } from "../../ui/button";
import { EmptyState } from "../../ui/empty-state";
import { SearchField } from "../../ui/field";
import { Icon } from "../../ui/icon";
import { asksForMenu } from "../../ui/keys";
import { DropdownMenu } from "../../ui/menu";
import { NavLink } from "../../ui/nav-link";
import { PageHeader } from "../../ui/page-chrome";
import { initialOf } from "../../ui/page-classes";
import { ColumnHeaders, LINKED_ROW_CLASSES, TableSection } from "../../ui/rows";
import { Select } from "../../ui/select";
import { rosterTaskText } from "../display";
import {
  buildRosterRows,
  filterRosterRows,
  ROSTER_SHOWS,
  type RosterFilter,
  type RosterRow,
  SEARCHED_COWORKERS,
  sessionActivity,
} from "../roster-model";

/**
 * These head the first four of the five tracks in `WIDE_ROW_CLASS`, so their order must match the
 * cells in `RosterRowView`. The fifth track holds the row's menu and has no heading.
 */
const COLUMNS = [
  "coworkers.roster.column.teammate",
  "coworkers.roster.column.projects",
  "coworkers.roster.column.status",
  "coworkers.roster.column.lastActive",
] as const;

/**
 * The headings and the rows share this class so that their columns line up. The flexible tracks
 * split the free width 8:5:3:4; of 1000 pixels left after padding, gaps and the menu, they get
 * 400, 250, 150 and 200. The zero in `minmax` lets a track shrink below its content, without which
 * a long name could widen its column in one row only.
 */
const WIDE_ROW_CLASS =
  "grid grid-cols-[minmax(0,8fr)_minmax(0,5fr)_minmax(0,3fr)_minmax(0,4fr)_var(--spacing-control-sm)] items-center gap-space-12 px-space-14";

/** The rows; the list is the same one until something in it reads otherwise. */
function useRosterRows(now: number): readonly RosterRow[] {
  const { locale } = useI18n();
  const coworkers = useCoworkers();
  const projects = useProjects();
  const chats = useCalmChats();
  const tasks = useTrainedTasks();
  const { sessions } = useCalmSessionList();
  // Indexed by id, so that the activity lookup below need not search the whole list for each
  // session.
  const listed = useMemo(() => new Map(sessions.map((session) => [session.session_id, session])), [sessions]);
  // `filter` makes a new array each time, which without the memo would give `select` a new
  // identity on every render.
  const kept = useMemo(() => projects.filter(({ value }) => !value.archived), [projects]);
  // Captures all that the rows depend on except the statuses, which the store hands in as the
  // argument. `select` therefore changes only when a dependency does. For each session id asked
  // about, the listed session is joined with its status; a session that is not in the list is
  // passed on as undefined.
  const select = useCallback(
    (statuses: ReturnType<typeof getSessionStatuses>) =>
      buildRosterRows(
        { coworkers, projects: kept, chats, tasks },
        (id) => sessionActivity(id, listed.get(id), statuses.get(id)),
        now,
        locale,
      ),
    [coworkers, kept, chats, tasks, listed, now, locale],
  );
  // The rows are built inside the selector, so a changed status reaches them without a
  // subscription of its own.
  return useStoreSelector(calmStatusStore, select);
}

interface CoworkersRosterProps {
  /** There is no room for columns. */
  readonly narrow: boolean;
  readonly onCreate: () => void;
  readonly onRemove: (id: string) => void;
}

/**
 * Narrows nothing: no query, everyone, any project. "Any project" is null here, not an empty
 * string.
 */
const ALL: RosterFilter = { query: "", show: "everyone", projectId: null };

/** Everybody whom the person works with. */
export function CoworkersRoster({ narrow, onCreate, onRemove }: CoworkersRosterProps) {
  const { text, locale } = useI18n();
  // Taken once, when the roster mounts. A fresh `Date.now()` on each render would change `select`
  // in `useRosterRows` and build the rows anew each time. In return, times are told against this
  // moment until the roster is mounted again.
  const [now] = useState(() => Date.now());
  const [filter, setFilter] = useState(ALL);
  const isLoaded = useTablesLoaded(["coworkers"]);
  const rows = useRosterRows(now);
  // Looks at the unfiltered rows, so this is the case of having no coworkers at all; a filter that
  // matches nobody is answered further down through `shown`. Until the table is loaded nothing is
  // drawn, so the empty state does not appear too early.
  if (rows.length === 0)
    return (
      isLoaded && (
        <div className="m-auto flex flex-col items-center gap-space-8">
          <EmptyState
            pose="trioTeam"
            title={text("coworkers.empty.title")}
            body={text("coworkers.empty.body")}
            action={{ label: text("coworkers.add"), track: "coworkers.add", onClick: onCreate }}
          />
          <BrowseMarketplaceButton variant="ghost" />
        </div>
      )
    );
  // `filter` is no input of `useRosterRows`, so typing narrows the finished rows without building
  // them again. Whether the filters are offered depends on the count of `rows`, not of `shown`;
  // otherwise a search that narrows the list could remove its own field.
  const shown = filterRosterRows(rows, filter, locale);
  return (
    <>
      <PageHeader
        title={text("coworkers.title")}
        description={text("coworkers.body")}
        actions={
          <>
            <Button variant="primary" track="coworkers.add" onClick={onCreate}>
              <Icon name="plus" />
              {text("coworkers.add")}
            </Button>
            <BrowseMarketplaceButton />
          </>
        }
      />
      {rows.length >= SEARCHED_COWORKERS && <RosterFilters filter={filter} onChange={setFilter} />}
      {shown.length === 0 ? (
        <p role="status" className="text-secondary">
          {text("coworkers.roster.noMatches")}
        </p>
      ) : (
        <TableSection label={text("coworkers.title")}>
          {!narrow && <ColumnHeaders columns={COLUMNS} className={WIDE_ROW_CLASS} />}
          {shown.map((row) => (
            <RosterRowView key={row.id} row={row} narrow={narrow} now={now} onRemove={onRemove} />
          ))}
        </TableSection>
      )}
      {rows.length === 1 && (
        <p className="text-pretty text-secondary text-small">{text("coworkers.roster.oneHint")}</p>
      )}
    </>
  );
}

interface RosterFiltersProps {
  readonly filter: RosterFilter;
  readonly onChange: (filter: RosterFilter) => void;
}

/**
 * Keeps no state: each control sends back the whole filter with one field replaced. With the query
 * "ad" typed, choosing a project changes `projectId` and leaves "ad" as it is.
 */
function RosterFilters({ filter, onChange }: RosterFiltersProps) {
  const { text, locale } = useI18n();
  // Archived projects are left out here as they are in `useRosterRows`, so nobody can filter by a
  // project that the rows do not know. Names are compared by the rules of the app's language, not
  // by character codes.
  const projects = useProjects()
    .filter(({ value }) => !value.archived)
    .toSorted((one, other) => one.value.name.localeCompare(other.value.name, locale));
  // The selects deal in strings, so values are translated on the way. A null `projectId` is shown
  // as the option with the empty value, and choosing that turns "" back into null. A chosen `show`
  // is looked up in `ROSTER_SHOWS`, which gives it its exact type and falls back to "everyone".
  return (
    <search className="flex flex-wrap items-center gap-space-8">
      <SearchField
        label={text("coworkers.roster.search")}
        value={filter.query}
        onChange={(query) => onChange({ ...filter, query })}
        clearOnEscape
      />
      <Select
        label={text("coworkers.roster.showLabel")}
        track="coworkers.roster.showLabel"
        availableReadOnly
        value={filter.show}
        filters={filter.show !== "everyone"}
        onChange={(chosen) =>
          onChange({ ...filter, show: ROSTER_SHOWS.find((show) => show === chosen) ?? "everyone" })
        }
      >
        {ROSTER_SHOWS.map((show) => (
          <option key={show} value={show}>
            {text(`coworkers.roster.show.${show}`)}
          </option>
        ))}
      </Select>
      <Select
        label={text("coworkers.roster.project")}
        track="coworkers.roster.project"
        availableReadOnly
        // Names of projects may be long.
        className="w-illustration"
        value={filter.projectId ?? ""}
        filters={filter.projectId !== null}
        onChange={(id) => onChange({ ...filter, projectId: id || null })}
      >
        <option value="">{text("coworkers.roster.allProjects")}</option>
        {projects.map(({ id, value }) => (
          <option key={id} value={id}>
            {value.name}
          </option>
        ))}
      </Select>
    </search>
  );
}

interface RosterRowViewProps {
  readonly row: RosterRow;
  readonly narrow: boolean;
  readonly now: number;
  readonly onRemove: (id: string) => void;
}

/**
 * Serves both layouts. When narrow, activity, projects and the badge move below the name beside
 * the tasks; otherwise they have cells of their own and the caption holds the tasks alone.
 */
function RosterRowView({ row, narrow, now, onRemove }: RosterRowViewProps) {
  const { text, formatWhen } = useI18n();
  // Held by the row because the menu opens in two ways: from its own button and from a key pressed
  // on the name link.
  const [isMenuOpen, setIsMenuOpen] = useState(false);
  const { id, name, working, lastActive } = row;
  const tasks = rosterTaskText(row.tasks, text);
  const projects = row.projects.map((project) => project.name).join(", ");
  // Compared with null, so a time of 0 would still be formatted. The wide layout puts a "not
  // active" text in place of null, while the narrow caption leaves it out.
  const active = lastActive === null ? null : formatWhen(new Date(lastActive), new Date(now));
  const badge = working && <StatusBadge tone="working" label={text("status.working")} />;
  // `filter(Boolean)` drops missing and empty parts, so no stray dots remain: "2 tasks", no
  // activity and the project "Shop" give "2 tasks · Shop".
  const caption = narrow ? [tasks, active, projects].filter(Boolean).join(" · ") : tasks;
  const openMenuByKey = (event: KeyboardEvent) => {
    // Key presses from the menu's button bubble up to the row as well. Only those on a link are
    // taken here, so the button keeps its own handling.
    if (!asksForMenu(event) || !(event.target instanceof HTMLAnchorElement)) return;
    // Keeps the browser from answering the same key itself, for example with its own context menu.
    event.preventDefault();
    setIsMenuOpen(true);
  };
  // The link's `after:absolute after:inset-0` layer spreads its click area beyond the name to the
  // nearest positioned ancestor. The last cell is `relative` and comes later, so it is painted
  // above that layer; without this, a press on the menu button would land on the link.
  return (
    <div
      role="row"
      onKeyDown={openMenuByKey}
      className={`${LINKED_ROW_CLASSES} ${narrow ? "flex items-center gap-space-12 px-space-14" : WIDE_ROW_CLASS}`}
    >
      <div role="cell" className="flex min-w-0 flex-1 items-center gap-space-12">
        <Avatar initial={initialOf(name)} />
        <div className="flex min-w-0 flex-col gap-space-2">
          <NavLink
            href={coworkerRoute(id)}
            track="shell.open.coworker"
            title={name}
            className="truncate font-semibold outline-none after:absolute after:inset-0"
          >
            {name}
          </NavLink>
          {(caption || (narrow && badge)) && (
            <span className="flex flex-wrap items-center gap-x-space-8 gap-y-space-4 text-caption text-secondary">
              {caption && (
                <span title={caption} className="wrap-anywhere line-clamp-2 min-w-0">
                  {caption}
                </span>
              )}
              {narrow && badge}
            </span>
          )}
        </div>
      </div>
      {!narrow && (
        <>
          <div role="cell" title={projects} className="truncate text-secondary">
            {projects}
          </div>
          <div role="cell" className="flex min-w-0">
            {badge}
          </div>
          <div role="cell" className="truncate text-secondary">
            {active ?? text("coworkers.roster.notActive")}
          </div>
        </>
      )}
      <div role="cell" className="relative flex shrink-0 justify-end">
        <DropdownMenu
          variant="ghost"
          track="coworkers.roster.moreActions"
          label={text("coworkers.roster.moreActions", { agent: name })}
          open={isMenuOpen}
          onOpenChange={setIsMenuOpen}
          items={[
            {
              label: text("coworker.removeMivo.confirm"),
              track: "coworker.removeMivo.confirm",
              icon: "trash",
              tone: "danger",
              // The row neither asks a question nor hides itself. It hands its id to the callback
              // and goes when `rows` no longer hold it.
              onSelect: () => onRemove(id),
            },
          ]}
        />
      </div>
    </div>
  );
}
