// biome-ignore-all lint/a11y/useSemanticElements: the rows change their layout with the room they have, which no table does.
// biome-ignore-all lint/a11y/useFocusableInteractive: a row is nothing to press; what it holds is.
import { useState } from "react";
import { useProjectActions } from "../actions/projects";
import { useI18n } from "../i18n/use-i18n";
import { useNeedsYouBoard } from "../needs-you/board";
import { projectHash } from "../router/hashes";
import { openNewProjectFromOverview } from "../router/router";
import { useTablesLoaded } from "../stores/loaded";
import { useCoworkers, useFirstRun, useProjects } from "../stores/records";
import { Avatar } from "../ui/avatar";
import { StatusBadge } from "../ui/badge";
import { Button } from "../ui/button";
import { EmptyState } from "../ui/empty-state";
import { SearchField } from "../ui/field";
import { Icon } from "../ui/icon";
import { DropdownMenu } from "../ui/menu";
import type { MenuEntry } from "../ui/menu-items";
import { NavLink } from "../ui/nav-link";
import { PageHeader } from "../ui/page-chrome";
import { initialOf } from "../ui/page-classes";
import { ColumnHeaders, LINKED_ROW_CLASSES, TableSection } from "../ui/rows";
import { BelowTitleBar, CenteredBelowTitleBar } from "../window/chrome";
import { buildOverviewRows, type OverviewRow, SEARCHED_PROJECTS } from "./overview-rows";
import { folderBreadcrumb } from "./suggestions";

/**
 * The headings for the first five cells of ProjectRow, in the same order. The sixth track of
 * ROW_CLASS belongs to the row's menu, which has no heading here.
 */
const COLUMNS = [
  "project.overview.column.project",
  "project.overview.column.lead",
  "project.overview.column.threads",
  "project.overview.column.status",
  "project.overview.column.lastActive",
] as const;

/**
 * The headers and the rows share this class, so their columns line up. A cell added to ProjectRow
 * needs a track here as well. Inside an element marked data-narrow the grid becomes a wrapping
 * flex line instead.
 */
const ROW_CLASS =
  "grid grid-cols-[minmax(0,20fr)_minmax(0,10fr)_minmax(0,6fr)_minmax(0,9fr)_minmax(0,11fr)_var(--spacing-control-sm)] items-center gap-space-12 px-space-14 in-data-narrow:flex in-data-narrow:flex-wrap in-data-narrow:gap-x-space-12 in-data-narrow:gap-y-space-6";

/** Every project that is not put away; in a narrow window there is no room for columns. */
export function ProjectsOverview({ narrow }: { readonly narrow: boolean }) {
  // The hooks down to useFirstRun have to run on every render, so they all stand before the early
  // returns below.
  const { text, locale } = useI18n();
  // Holds the text just as it was typed; buildOverviewRows trims and lowercases its own copy.
  const [query, setQuery] = useState("");
  // Taken once, when the page mounts, so that all rows measure their last activity against the
  // same moment. It does not move on while the page stays open.
  const [now] = useState(() => new Date());
  const isLoaded = useTablesLoaded(["projects"]);
  // buildOverviewRows expects a list without archived projects and does not check for them itself.
  // The two length checks further down count this shorter list too, so archived projects do not
  // help to bring up the search field.
  const projects = useProjects().filter(({ value }) => !value.archived);
  const coworkers = useCoworkers();
  const channels = useNeedsYouBoard(({ model }) => model.channelProjects);
  // Keyed by project id for the lookup in buildOverviewRows. A project the board does not list
  // gets a count of 0, no status and no last activity.
  const threads = new Map(channels.map((project) => [project.id, project.threads]));
  const actions = useProjectActions();
  // The default turns a missing id into null, the form that OverviewData asks for.
  const { first_coworker_id: firstId = null } = useFirstRun();
  // Without this, a person with projects would see the empty state for as long as the table is
  // still loading.
  if (!isLoaded) return null;
  // This asks whether there are any projects at all, regardless of the query. A search that finds
  // nothing is handled further down by rows.length, which keeps the search field on screen so that
  // the query can be changed.
  if (projects.length === 0)
    return (
      <CenteredBelowTitleBar>
        <EmptyState
          pose="folder"
          title={text("sidebar.projects.empty.title")}
          body={text("project.overview.emptyBody")}
          action={{
            label: text("project.overview.add"),
            track: "project.overview.add",
            onClick: openNewProjectFromOverview,
          }}
        />
      </CenteredBelowTitleBar>
    );
  // Built anew on each render from the current records and query. The rows arrive filtered and
  // sorted, so the markup below only has to map over them, and row.id serves as a stable key when
  // the order changes.
  const rows = buildOverviewRows({ projects, coworkers, threads, firstId }, query, locale);
  return (
    <BelowTitleBar>
      <div
        data-narrow={narrow || undefined}
        className="mx-auto flex w-full max-w-dialog-wide flex-col gap-space-20 px-space-32 pt-space-16 pb-space-28 phone:px-space-16"
      >
        <PageHeader
          title={text("project.overview.title")}
          description={text("project.overview.description")}
          actions={
            <Button variant="primary" track="project.overview.add" onClick={openNewProjectFromOverview}>
              <Icon name="plus" />
              {text("project.overview.add")}
            </Button>
          }
        />
        {projects.length >= SEARCHED_PROJECTS && (
          <SearchField
            label={text("project.overview.search")}
            value={query}
            onChange={setQuery}
            clearOnEscape
          />
        )}
        {rows.length === 0 ? (
          <p role="status" className="text-secondary">
            {text("marketplace.noMatches")}
          </p>
        ) : (
          <TableSection label={text("project.overview.title")}>
            <ColumnHeaders columns={COLUMNS} className={`${ROW_CLASS} in-data-narrow:sr-only`} />
            {rows.map((row) => (
              <ProjectRow
                key={row.id}
                row={row}
                now={now}
                items={actions.items(row.id).filter(({ track }) => track === "project.menu.archive")}
              />
            ))}
          </TableSection>
        )}
        {actions.dialog}
      </div>
    </BelowTitleBar>
  );
}

interface ProjectRowProps {
  /**
   * Already summed up; the row does no counting or sorting of its own.
   */
  readonly row: OverviewRow;
  /**
   * The moment that lastActive is compared with when it is put into words.
   */
  readonly now: Date;
  /**
   * ProjectsOverview passes only the archive entry out of the project's actions. The dialog those
   * actions may open is rendered once by the page, not by each row.
   */
  readonly items: readonly MenuEntry[];
}

/**
 * The project's name is the row's link, and its after layer stretches the clickable area beyond
 * the text to the nearest positioned ancestor. The menu's cell is positioned as well and comes
 * later in the markup, so it lies above that layer and can still be pressed.
 */
function ProjectRow({ row, now, items }: ProjectRowProps) {
  const { text, formatWhen } = useI18n();
  // A null status leaves its cell without content, and the narrow layout then hides that cell. A
  // null lastActive is worded as not active instead of being formatted as a date.
  const { id, name, folder, lead, count, status, lastActive } = row;
  // Undefined when the project has no lead, which the cell below tests for to show its fallback
  // text.
  const leadName = lead?.value.name;
  return (
    <div role="row" className={`${LINKED_ROW_CLASSES} ${ROW_CLASS}`}>
      <div
        role="cell"
        className="flex min-w-0 items-center gap-space-10 in-data-narrow:w-full in-data-narrow:pr-control"
      >
        <Icon name="folder" size={18} className="shrink-0 text-secondary" />
        <div className="flex min-w-0 flex-col gap-space-2">
          <NavLink
            href={projectHash(id)}
            track="project.overview.column.project"
            title={name}
            className="truncate font-semibold outline-none after:absolute after:inset-0"
          >
            {name}
          </NavLink>
          <span title={folder} className="truncate text-caption text-secondary">
            {folderBreadcrumb(folder)}
          </span>
        </div>
      </div>
      <div role="cell" className="flex min-w-0 items-center gap-space-8">
        {leadName === undefined ? (
          <span className="text-secondary">{text("project.overview.noLead")}</span>
        ) : (
          <>
            <Avatar initial={initialOf(leadName)} size="sm" />
            <span className="truncate">{leadName}</span>
          </>
        )}
      </div>
      <div role="cell" className="text-secondary">
        {text("project.overview.threadCount", { count })}
      </div>
      <div role="cell" className="flex min-w-0 in-data-narrow:empty:hidden">
        {status && (
          <StatusBadge
            label={text(status === "needs" ? "status.needsYou" : "status.working")}
            tone={status}
          />
        )}
      </div>
      <div role="cell" className="truncate text-secondary">
        {lastActive === null ? text("coworkers.roster.notActive") : formatWhen(new Date(lastActive), now)}
      </div>
      <div
        role="cell"
        className="relative flex justify-end in-data-narrow:absolute in-data-narrow:top-space-10 in-data-narrow:right-space-14"
      >
        <DropdownMenu
          variant="ghost"
          track="project.moreActions"
          label={text("project.moreActions")}
          menuLabel={name}
          items={items}
        />
      </div>
    </div>
  );
}
