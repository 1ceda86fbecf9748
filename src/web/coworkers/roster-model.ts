/*
 * Turns records and session activity into one row per coworker, and narrows those rows by search
 * and filters. buildRosterRows groups chats and tasks by coworker, asks its caller for the
 * activity of each session, and leaves the choice of projects to projectsOfCoworker.
 * sessionActivity yields activity in the shape that this callback must return. filterRosterRows
 * comes last and needs nothing but the finished rows, the filter and the locale.
 */
import type { Locale } from "@mivo/shared/i18n/locales";
import { type Chat, isTrainingChat } from "@mivo/shared/records/chat";
import type { Coworker } from "@mivo/shared/records/coworker";
import type { Project } from "@mivo/shared/records/project";
import { schedulesNow } from "@mivo/shared/records/task-schedules";
import type { TrainedTask } from "@mivo/shared/records/trained-task";
import { sessionIdTime } from "@mivo/shared/runtime/protocol/ids";
import type { SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { isAtWork, waitsForPerson } from "@mivo/shared/runtime/session-work";
import { activeScheduleCount, type RosterTaskSummary, rosterTaskSummary } from "./display";

/** From so many coworkers on a person can search them. */
export const SEARCHED_COWORKERS = 7;

interface Row<Value> {
  readonly id: string;
  readonly value: Value;
}

export interface SessionActivity {
  readonly working: boolean;
  /** When something last happened, in milliseconds since the epoch. */
  readonly at: number;
}

type ListedSession = Pick<SessionListEntry, "state" | "created_at" | "ended_at">;
type KnownStatus = Pick<SessionStatus, "state" | "last_event_at" | "pending_permission" | "pending_question">;

/**
 * Either record may be undefined, as the id alone still gives a time. The status goes before the
 * list entry when it comes to the state, but the time is the latest one known: created at 6, ended
 * at 8 and a last event at 9 give 9.
 */
export function sessionActivity(
  id: string,
  session: ListedSession | undefined,
  status: KnownStatus | undefined,
): SessionActivity {
  // A session that waits for an answer does not count as working, even while its state is
  // "running".
  const waits = waitsForPerson(status);
  return {
    working: isAtWork((status ?? session)?.state) && !waits,
    at: Math.max(
      session?.created_at ?? sessionIdTime(id),
      session?.ended_at ?? 0,
      status?.last_event_at ?? 0,
    ),
  };
}

export interface RosterData {
  readonly coworkers: readonly Row<Pick<Coworker, "name">>[];
  /** Those that are not put away. */
  readonly projects: readonly Row<Pick<Project, "name" | "lead_coworker_id">>[];
  readonly chats: readonly Row<
    Pick<Chat, "coworker_id" | "project_id" | "archived" | "session_ids" | "training">
  >[];
  readonly tasks: readonly Row<Pick<TrainedTask, "coworker_id" | "schedules">>[];
}

export interface RosterRow {
  readonly id: string;
  readonly name: string;
  readonly tasks: RosterTaskSummary;
  readonly projects: readonly { readonly id: string; readonly name: string }[];
  readonly working: boolean;
  readonly scheduled: boolean;
  /** Null for somebody who has not worked yet. */
  readonly lastActive: number | null;
}

type WorkPlaces = Pick<RosterData, "projects"> & {
  readonly chats: readonly Pick<Chat, "project_id" | "archived">[];
  readonly tasks: readonly Pick<TrainedTask, "schedules">[];
};

/** Where a coworker leads, works or has something to do at set times. */
export function projectsOfCoworker(
  id: string,
  { projects, chats, tasks }: WorkPlaces,
): RosterRow["projects"] {
  // The set may hold null, from chats or schedules without a project, and ids that are not in
  // `projects`. Neither matches a project below, so both drop out there.
  const projectIds = new Set([
    ...tasks.flatMap(({ schedules }) => schedules.map(({ project_id }) => project_id)),
    ...chats.filter(({ archived }) => !archived).map(({ project_id }) => project_id),
  ]);
  // Going through `projects` keeps their order and names each once, even where somebody both leads
  // and works.
  return projects
    .filter((project) => projectIds.has(project.id) || project.value.lead_coworker_id === id)
    .map((project) => ({ id: project.id, name: project.value.name }));
}

/** All coworkers, whoever worked last first. */
export function buildRosterRows(
  { coworkers, projects, chats, tasks }: RosterData,
  activityOf: (sessionId: string) => SessionActivity,
  now: number,
  locale: Locale,
): readonly RosterRow[] {
  // Training chats go before the grouping, so they count neither as activity nor as a tie to a
  // project. Somebody who has only been taught keeps a null `lastActive`.
  const isWork = ({ value }: RosterData["chats"][number]) => !isTrainingChat(value);
  const chatsOf = valuesByCoworker(chats.filter(isWork).map(({ id, value }) => ({ ...value, id })));
  const tasksOf = valuesByCoworker(tasks.map(({ value }) => value));
  const rows = coworkers.map(({ id, value: { name } }): RosterRow => {
    const ownChats = chatsOf.get(id) ?? [];
    const ownTasks = tasksOf.get(id) ?? [];
    // This counts schedules, not tasks, and a running one whose project is not among `projects` is
    // left out.
    const scheduled = activeScheduleCount(
      ownTasks.map(({ schedules }) => ({ schedules: schedulesNow(schedules, projects) })),
    );
    // A chat's id is a session id too. The set keeps it from being asked about twice when
    // `session_ids` lists it as well.
    const activities = ownChats
      .flatMap((chat) => [...new Set([chat.id, ...chat.session_ids])])
      .map(activityOf);
    const working = activities.some((activity) => activity.working);
    // Starting from null keeps "no sessions" apart from a time: none gives null, while sessions at
    // 5 and 7 give 7.
    const latest = activities.reduce<number | null>((last, { at }) => Math.max(last ?? 0, at), null);
    return {
      id,
      name,
      tasks: rosterTaskSummary(ownTasks.length, scheduled),
      projects: projectsOfCoworker(id, { projects, chats: ownChats, tasks: ownTasks }),
      working,
      scheduled: scheduled > 0,
      lastActive: working ? now : latest,
    };
  });
  // Those at work share the time `now`, so their names decide among them. Null counts as -1, below
  // any real time, which puts those who have not worked at the end, by name as well.
  return rows.toSorted(
    (one, other) =>
      (other.lastActive ?? -1) - (one.lastActive ?? -1) || one.name.localeCompare(other.name, locale),
  );
}

function valuesByCoworker<Value extends { readonly coworker_id: string }>(
  values: readonly Value[],
): ReadonlyMap<string, readonly Value[]> {
  const byCoworker = new Map<string, Value[]>();
  for (const value of values) {
    const known = byCoworker.get(value.coworker_id);
    if (known) known.push(value);
    else byCoworker.set(value.coworker_id, [value]);
  }
  return byCoworker;
}

/**
 * Apart from "everyone", each entry is also the name of a boolean field of RosterRow, since
 * filterRosterRows reads `row[show]`. A new entry needs such a field.
 */
export const ROSTER_SHOWS = ["everyone", "working", "scheduled"] as const;

export interface RosterFilter {
  readonly query: string;
  readonly show: (typeof ROSTER_SHOWS)[number];
  /** Null for all of them. */
  readonly projectId: string | null;
}

/** A person with few coworkers sees them all, whatever they filtered by when there were more. */
export function filterRosterRows(
  rows: readonly RosterRow[],
  { query, show, projectId }: RosterFilter,
  locale: Locale,
): readonly RosterRow[] {
  // The limit looks at the rows before filtering, so a search that leaves two of seven does not
  // switch itself off.
  if (rows.length < SEARCHED_COWORKERS) return rows;
  // A blank query becomes the empty string, which each name includes, so it filters nobody out.
  const wanted = query.trim().toLocaleLowerCase(locale);
  return rows.filter(
    (row) =>
      row.name.toLocaleLowerCase(locale).includes(wanted) &&
      (show === "everyone" || row[show]) &&
      (projectId === null || row.projects.some(({ id }) => id === projectId)),
  );
}
