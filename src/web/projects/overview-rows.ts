/*
 * Turns projects, coworkers and threads into the plain rows that the projects overview shows.
 * buildOverviewRows filters by the query, sums up each project's threads that are not archived,
 * and sorts by latest work. It keeps no state and relies on its caller for two things: projects
 * already without the archived ones, and threads ordered latest first.
 */
import type { Locale } from "@mivo/shared/i18n/locales";
import type { Row } from "../chat/delivery/start/planner";
import type { ThreadRow } from "../needs-you/thread-rows";
import { projectLead } from "./lead";

/** From so many projects on a person can search them. */
export const SEARCHED_PROJECTS = 7;

interface OverviewData {
  /** Those that are not put away. */
  readonly projects: readonly Row<"projects">[];
  readonly coworkers: readonly Row<"coworkers">[];
  /** Of each project, the latest first. */
  readonly threads: ReadonlyMap<
    string,
    readonly Pick<ThreadRow, "archived" | "needsYou" | "badge" | "latest">[]
  >;
  /** The person's first coworker. */
  readonly firstId: string | null;
}

export interface OverviewRow {
  readonly id: string;
  readonly name: string;
  readonly folder: string;
  readonly lead: Row<"coworkers"> | null;
  readonly count: number;
  /**
   * A thread that needs the person outranks one that is working.
   */
  readonly status: "needs" | "working" | null;
  readonly lastActive: number | null;
}

/** The projects that match, the one with the latest work first. */
export function buildOverviewRows(
  { projects, coworkers, threads, firstId }: OverviewData,
  query: string,
  locale: Locale,
): readonly OverviewRow[] {
  // With fewer than seven projects the query is dropped, so all of them pass the filter below.
  const wanted = projects.length < SEARCHED_PROJECTS ? "" : query.trim().toLocaleLowerCase(locale);
  return projects
    .filter(({ value: { name, folder } }) =>
      [name, folder].some((text) => text.toLocaleLowerCase(locale).includes(wanted)),
    )
    .map((project): OverviewRow => {
      const { id, value } = project;
      // A project without an entry counts as having no threads. The order survives the filter, so
      // own[0] is the latest: archived at 10 and open at 9 give a count of 1 and a lastActive of
      // 9.
      const own = (threads.get(id) ?? []).filter(({ archived }) => !archived);
      const isWorking = own.some(({ badge }) => badge?.tone === "working");
      return {
        id,
        name: value.name,
        folder: value.folder,
        lead: projectLead(project, coworkers, firstId),
        count: own.length,
        status: own.some(({ needsYou }) => needsYou) ? "needs" : isWorking ? "working" : null,
        lastActive: own[0]?.latest?.at ?? null,
      };
    })
    .toSorted((one, other) => (other.lastActive ?? 0) - (one.lastActive ?? 0));
}
