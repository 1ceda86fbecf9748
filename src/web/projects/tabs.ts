import type { ThreadRow } from "../needs-you/thread-rows";

/** In the order in which they stand. */
export const PROJECT_TABS = [
  "threads",
  "teammates",
  "memory",
  "limits",
  "schedules",
  "secrets",
  "connectors",
] as const;
export type ProjectTab = (typeof PROJECT_TABS)[number];

export const projectTabLabelKey = (tab: ProjectTab) =>
  tab === "connectors" ? "connectors.title" : (`project.channel.${tab}` as const);

type ThreadState = Pick<ThreadRow, "archived" | "unread" | "needsYou">;

/** What each filter keeps, in the order in which they are offered. */
export const THREAD_FILTERS = {
  all: ({ archived }: ThreadState) => !archived,
  unread: ({ archived, unread }: ThreadState) => !archived && unread,
  needsYou: ({ archived, needsYou }: ThreadState) => !archived && needsYou,
  archived: ({ archived }: ThreadState) => archived,
} as const;
export type ThreadFilter = keyof typeof THREAD_FILTERS;

export const threadFilterOf = (value: string): ThreadFilter =>
  Object.hasOwn(THREAD_FILTERS, value) ? (value as ThreadFilter) : "all";

/** The threads of a filter whose title holds the words. */
export function findThreads<Row extends ThreadState & Pick<ThreadRow, "title">>(
  threads: readonly Row[],
  filter: ThreadFilter,
  search: string,
): readonly Row[] {
  const wanted = search.trim().toLowerCase();
  return threads.filter(
    (thread) => THREAD_FILTERS[filter](thread) && thread.title.toLowerCase().includes(wanted),
  );
}
