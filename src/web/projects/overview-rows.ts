import type { Locale } from "@mivo/shared/i18n/locales";
import type { Row } from "../chat/delivery/start/planner";
import type { StatusDescriptor } from "../stores/session-status";
import { projectLead } from "./lead";

/** From so many projects on a person can search them. */
export const SEARCHED_PROJECTS = 7;

interface Chat extends Row<"chats"> {
  readonly tone: StatusDescriptor["tone"];
  /** When something last happened in it. */
  readonly at: number;
}

interface OverviewData {
  /** Those that are not put away. */
  readonly projects: readonly Row<"projects">[];
  readonly coworkers: readonly Row<"coworkers">[];
  readonly chats: readonly Chat[];
  /** The person's first coworker. */
  readonly firstId: string | null;
}

export interface OverviewRow {
  readonly id: string;
  readonly name: string;
  readonly folder: string;
  readonly lead: Row<"coworkers"> | null;
  readonly count: number;
  readonly status: "needs" | "working" | null;
  readonly lastActive: number | null;
}

/** The projects that match, the one with the latest work first. */
export function buildOverviewRows(
  { projects, coworkers, chats, firstId }: OverviewData,
  query: string,
  locale: Locale,
): readonly OverviewRow[] {
  const wanted = projects.length < SEARCHED_PROJECTS ? "" : query.trim().toLocaleLowerCase(locale);
  return projects
    .filter(({ value: { name, folder } }) =>
      [name, folder].some((text) => text.toLocaleLowerCase(locale).includes(wanted)),
    )
    .map((project): OverviewRow => {
      const { id, value } = project;
      const own = chats.filter((chat) => chat.value.project_id === id && !chat.value.archived);
      const has = (tone: Chat["tone"]) => own.some((chat) => chat.tone === tone);
      return {
        id,
        name: value.name,
        folder: value.folder,
        lead: projectLead(project, coworkers, firstId),
        // Each coworker in a thread has a chat of its own.
        count: new Set(own.map((chat) => chat.value.thread_id ?? chat.id)).size,
        status: has("needs") ? "needs" : has("working") ? "working" : null,
        lastActive: own.length > 0 ? Math.max(...own.map(({ at }) => at)) : null,
      };
    })
    .toSorted((one, other) => (other.lastActive ?? 0) - (one.lastActive ?? 0));
}
