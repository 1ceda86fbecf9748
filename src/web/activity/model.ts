import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import { sessionIdTime } from "@mivo/shared/runtime/protocol/ids";
import type { SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { PERSONAL_GROUP_ID } from "@mivo/shared/runtime/protocol/tools/chats";
import { reuseUnchanged } from "@mivo/shared/values/reuse";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { SESSION_STATUS_BADGES, SESSION_STATUS_STATES, sessionStatusBadge } from "../needs-you/status-badges";
import { chatHash } from "../router/hashes";
import type { SessionPage } from "../sync/session-readers";
import type { StatusTone } from "../ui/badge";

// The Runtime's history of sessions as far as it was read, and the table of chats that it becomes.

export interface ActivityPages {
  /** The newest first. */
  readonly rows: readonly SessionListEntry[];
  readonly nextBefore: string | null;
  /** The cursors that were used, so that one that comes back ends the history. */
  readonly seen: ReadonlySet<string>;
  readonly ended: boolean;
}

export const emptyActivityPages: ActivityPages = {
  rows: [],
  nextBefore: null,
  seen: new Set(),
  ended: false,
};

export function mergeActivityPage(
  pages: ActivityPages,
  { sessions, nextBefore }: SessionPage,
): ActivityPages {
  const known = new Set(pages.rows.map(({ session_id }) => session_id));
  const rows = [...pages.rows, ...sessions.filter(({ session_id }) => !known.has(session_id))];
  if (nextBefore === null || pages.seen.has(nextBefore))
    return { rows, nextBefore: null, seen: pages.seen, ended: true };
  return { rows, nextBefore, seen: new Set(pages.seen).add(nextBefore), ended: false };
}

/** The history as it was read, headed by those of the listed sessions that began since. */
export function withNewSessions(
  { rows, ended }: ActivityPages,
  listed: readonly SessionListEntry[],
): readonly SessionListEntry[] {
  const newest = rows[0]?.created_at ?? (ended ? 0 : Number.POSITIVE_INFINITY);
  const known = new Set(rows.map(({ session_id }) => session_id));
  const began = listed.filter((session) => session.created_at >= newest && !known.has(session.session_id));
  return [...began.toSorted((one, other) => other.created_at - one.created_at), ...rows];
}

/** Where a chat's work stands. */
export interface ActivitySession {
  /** The chat's id, which is that of its first session. */
  readonly id: string;
  readonly parentId: string | null;
  readonly state: SessionState;
  /** It asks the person. */
  readonly pending: boolean;
  readonly createdAt: number;
  readonly endedAt: number | null;
  readonly lastEventAt: number | null;
  readonly lastError?: string | undefined;
  readonly unfinished?: SessionStatus["unfinished"];
  /** It failed, and why has not been read yet. */
  readonly unexplained?: boolean;
}

interface ActivityChat {
  readonly id: string;
  readonly projectId: string | null;
  readonly coworkerId: string;
  readonly title: string;
  readonly archived: boolean;
}

export interface Named {
  readonly id: string;
  readonly name: string;
}

export interface ActivityRecords {
  /** Those of chats, the newest first. */
  readonly sessions: readonly ActivitySession[];
  readonly chats: readonly ActivityChat[];
  readonly projects: readonly Named[];
  readonly coworkers: readonly Named[];
  readonly scheduledIds: ReadonlySet<string>;
  /** The chats whose first session the Runtime no longer lists. */
  readonly gone: readonly string[];
  /** The chats in which something has an open answer of the person, whatever their sessions do. */
  readonly waiting: ReadonlySet<string>;
}

export const ACTIVITY_STATES = [...SESSION_STATUS_STATES, "archived"] as const;
export type ActivityState = (typeof ACTIVITY_STATES)[number];

export const activityStateKey = (state: ActivityState): MessageKey => `status.${state}`;
export const parseActivityState = (value: string): ActivityState | null =>
  ACTIVITY_STATES.find((state) => state === value) ?? null;

export interface ActivityFilters {
  readonly query: string;
  /** A project's id, or `PERSONAL_GROUP_ID`. */
  readonly projectId: string | null;
  readonly coworkerId: string | null;
  readonly state: ActivityState | null;
  readonly locale: string;
}

interface ActivityRow {
  readonly id: string;
  readonly session: ActivitySession | null;
  readonly project: Named;
  readonly coworker: Named;
  readonly chat: ActivityChat;
  readonly waits: boolean;
}

const byId = <Item extends { readonly id: string }>(items: readonly Item[]): ReadonlyMap<string, Item> =>
  new Map(items.map((item) => [item.id, item]));

/** The chats that stand in no other one's service, with what is known of them. */
export function activityRowsFromSessions(
  { sessions, chats, projects, coworkers, gone, waiting }: ActivityRecords,
  personalName: string,
): readonly ActivityRow[] {
  const chatOf = byId(chats);
  const coworkerOf = byId(coworkers);
  const projectOf = byId([{ id: PERSONAL_GROUP_ID, name: personalName }, ...projects]);
  const rowOf = (id: string, session: ActivitySession | null): readonly ActivityRow[] => {
    const chat = chatOf.get(id);
    const project = chat && projectOf.get(chat.projectId ?? PERSONAL_GROUP_ID);
    const coworker = chat && coworkerOf.get(chat.coworkerId);
    return project && coworker ? [{ id, session, project, coworker, chat, waits: waiting.has(id) }] : [];
  };
  const topLevel = sessions.filter(({ parentId }) => parentId === null);
  return [
    ...topLevel.flatMap((session) => rowOf(session.id, session)),
    ...gone.flatMap((id) => rowOf(id, null)),
  ];
}

interface ActivityBadge {
  readonly state: ActivityState;
  readonly key: MessageKey;
  readonly tone: StatusTone;
}

const ARCHIVED_BADGE: ActivityBadge = { state: "archived", key: "status.archived", tone: "neutral" };

function badgeOf({ session, waits }: Pick<ActivityRow, "session" | "waits">): ActivityBadge | null {
  const own =
    session && !session.unexplained
      ? sessionStatusBadge(session.state, session.pending, session.lastError, session.unfinished)
      : null;
  // That a coworker has stopped says more.
  return waits && (own?.state === "done" || own?.state === "working") ? SESSION_STATUS_BADGES.needsYou : own;
}

const isIn = (row: ActivityRow, state: ActivityState): boolean =>
  badgeOf(row)?.state === state || (state === "needsYou" && row.waits);

export function matchesActivityFilters(
  row: ActivityRow,
  { query, projectId, coworkerId, state, locale }: ActivityFilters,
): boolean {
  const { project, coworker, chat } = row;
  return (
    chat.title.toLocaleLowerCase(locale).includes(query.trim().toLocaleLowerCase(locale)) &&
    (projectId === null || projectId === project.id) &&
    (coworkerId === null || coworkerId === coworker.id) &&
    (state === null || state === "archived" || isIn(row, state))
  );
}

export interface ActivityChatLine {
  readonly kind: "chat";
  readonly id: string;
  readonly title: string;
  readonly href: string;
  readonly coworker: string;
  readonly badge: ActivityBadge | null;
  /** When something last happened. */
  readonly at: number;
  readonly scheduled: boolean;
}

type ActivityLine =
  { readonly kind: "group"; readonly id: string; readonly label: string } | ActivityChatLine;

export interface ActivityTableModel {
  readonly lines: readonly ActivityLine[];
  /** What the filters offer. */
  readonly projects: readonly Named[];
  readonly coworkers: readonly Named[];
  /** The table shows what was put away, to be brought back. */
  readonly unarchive: boolean;
}

const activityLastTime = ({ id, session }: ActivityRow): number =>
  session ? Math.max(session.createdAt, session.endedAt ?? 0, session.lastEventAt ?? 0) : sessionIdTime(id);

/** As exact as it is shown, so that chats at work do not change places all the time. */
const minuteOf = ({ at }: ActivityChatLine): number => Math.floor(at / 60_000);

export function buildActivityTable(
  records: ActivityRecords,
  filters: ActivityFilters,
  personalName: string,
): ActivityTableModel {
  const unarchive = filters.state === "archived";
  const projects = new Map<string, Named>();
  const coworkers = new Map<string, Named>();
  const groups = new Map<
    string,
    { readonly project: Named; at: number; readonly lines: ActivityChatLine[] }
  >();
  for (const row of activityRowsFromSessions(records, personalName)) {
    const { id, project, coworker, chat } = row;
    const isInScope = chat.archived === unarchive;
    if (isInScope) {
      projects.set(project.id, project);
      coworkers.set(coworker.id, coworker);
    }
    const isShown = isInScope && matchesActivityFilters(row, filters);
    if (unarchive && !isShown) continue;
    const at = activityLastTime(row);
    const group = groups.get(project.id) ?? { project, at, lines: [] };
    groups.set(project.id, group);
    // What is not shown counts all the same: it was work on the project.
    group.at = Math.max(group.at, at);
    if (!isShown) continue;
    const badge = unarchive ? ARCHIVED_BADGE : badgeOf(row);
    const about = { title: chat.title, href: chatHash(id), coworker: coworker.name };
    group.lines.push({ kind: "chat", id, ...about, badge, at, scheduled: records.scheduledIds.has(id) });
  }
  const shown = [...groups.values()].filter(({ lines }) => lines.length > 0);
  for (const { lines } of shown) lines.sort((a, b) => minuteOf(b) - minuteOf(a));
  if (!unarchive)
    shown.sort((a, b) => b.at - a.at || a.project.id.localeCompare(b.project.id, filters.locale));
  const personal = { id: PERSONAL_GROUP_ID, name: personalName };
  return {
    lines: shown.flatMap(({ project, lines }) => [
      { kind: "group" as const, id: project.id, label: project.name },
      ...lines,
    ]),
    projects: withChosen(projects, filters.projectId, [personal, ...records.projects]),
    coworkers: withChosen(coworkers, filters.coworkerId, records.coworkers),
    unarchive,
  };
}

/** Builds the table again and again. A line that says what it said before is the same one, and is not drawn anew. */
export function activityTableBuilder(): typeof buildActivityTable {
  let last: ActivityTableModel | null = null;
  return (...given) => {
    last = reuseUnchanged(last, buildActivityTable(...given));
    return last;
  };
}

/** What is chosen stays among the options when nothing is left of it, so that the list can show it. */
function withChosen(
  offered: ReadonlyMap<string, Named>,
  chosen: string | null,
  all: readonly Named[],
): readonly Named[] {
  const missing = chosen === null || offered.has(chosen) ? undefined : all.find(({ id }) => id === chosen);
  return [...offered.values(), ...(missing ? [missing] : [])];
}
