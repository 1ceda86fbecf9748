/*
 * Gathers the records from which the activity table is built. The loaded pages are joined with the
 * newer listed sessions, cut down to top-level chats and read as the present state of each, then
 * set beside the chats, projects, coworkers and waiting marks. Where the `localHost` feature is
 * off, the chats take the place of the pages as the source. The helpers outside the hook read the
 * stores directly, so their answers hold for the moment of the call.
 */
import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import { sessionIdTime } from "@mivo/shared/runtime/protocol/ids";
import type { SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { isAtWork, waitsForPerson } from "@mivo/shared/runtime/session-work";
import { useCallback, useMemo } from "react";
import { featureOff } from "../device/bridge";
import { useStoreSelector } from "../hooks/use-store";
import { useI18n } from "../i18n/use-i18n";
import { type NeedsYouBoard, useNeedsYouBoard } from "../needs-you/board";
import { digestOf } from "../needs-you/session-digest";
import { calmStatusStore, useCalmChats, useCalmSessionList } from "../stores/calm";
import { listedChatTitle } from "../stores/chat-title";
import type { ChatViewRow } from "../stores/chats-view";
import {
  activeSessionOf,
  findChat,
  getChats,
  type RecordRow,
  useCoworkers,
  useProjects,
} from "../stores/records";
import { getSessionEvents, useSessionLogs } from "../stores/session-events";
import { anyAncestor, parentOfSession } from "../stores/session-parents";
import { findSession, getSessionStatus, getSessionStatuses, getSessions } from "../stores/sessions";
import type { ActivityHistory } from "./load-history";
import { type ActivityRecords, type ActivitySession, withNewSessions } from "./model";
import { type ActivityPreview, useActivityPreview } from "./preview";

/**
 * The parent store is asked first; the entry's own field counts only where the store knows no
 * parent.
 */
const parentOf = ({ session_id, parent_session_id }: SessionListEntry): string | null =>
  parentOfSession(session_id) ?? parent_session_id;

/**
 * A chat bears the id of its first session, so a later session, whose chat has another id, makes
 * no second row. A session without a chat makes none either.
 */
const isTopLevelChat = (session: SessionListEntry): boolean =>
  findChat(session.session_id)?.id === session.session_id && parentOf(session) === null;

/** How many rows the sessions make in the table. */
export const rowCount = (rows: readonly SessionListEntry[]): number => rows.filter(isTopLevelChat).length;

/** Whether the history may hold chats that are not among the rows. */
export function moreRows(rows: readonly SessionListEntry[]): boolean {
  const known = new Set(rows.map(({ session_id }) => session_id));
  const listed = getSessions();
  // With nothing listed, the chats themselves are asked: one without a parent that is not among
  // the rows may still turn up on a further page.
  return listed.length === 0
    ? getChats().some(({ id }) => !known.has(id) && parentOfSession(id) === null)
    : listed.some((session) => !known.has(session.session_id) && isTopLevelChat(session));
}

const hasWork = (session: string): boolean => {
  const status = getSessionStatus(session);
  // Without a status only the listed state can speak, and it does not tell whether the session
  // waits for the person.
  if (!status) return isAtWork(findSession(session)?.state);
  return isAtWork(status.state) || waitsForPerson(status);
};

/** Whether work runs for the chat, or for any chat of its thread, so that archiving it may need the person's word. */
export function archiveGuarded(chatId: string): boolean {
  const threadId = findChat(chatId)?.value.thread_id;
  // The chat itself is in the set from the start, so one without a thread is checked too.
  const chats = new Set([chatId]);
  if (threadId) for (const { id, value } of getChats()) if (value.thread_id === threadId) chats.add(id);
  // Either store may know a session that the other lacks, and `hasWork` can judge by both, so the
  // ids of both are joined.
  const sessions = new Set([
    ...getSessionStatuses().keys(),
    ...getSessions().map(({ session_id }) => session_id),
  ]);
  // Work is sought up the chain of parents, so a helper session at work guards the chat that it
  // serves.
  return [...sessions].some(
    (id) => hasWork(id) && anyAncestor(id, (each) => chats.has(each), parentOfSession),
  );
}

const lastErrorOf = (id: string): string | undefined => digestOf(id, getSessionEvents(id)).lastError;

/**
 * A missing time counts as 0, and 0 becomes null at the end: `latest(5, null)` is 5, `latest(null,
 * undefined)` is null.
 */
const latest = (...times: readonly (number | null | undefined)[]): number | null =>
  Math.max(0, ...times.map((time) => time ?? 0)) || null;

/** A chat's work as it stands now: a chat that moved to another AI app goes on in a later session. */
function sessionOfRow(row: SessionListEntry): ActivitySession {
  const id = row.session_id;
  // State and end are taken from the active session, then from the first one, and last from the
  // row, which is only as fresh as its page. The id, parent and start stay those of the first
  // session, so the chat keeps its row when it moves on.
  const activeId = findChat(id)?.value.active_session_id ?? id;
  const status = getSessionStatus(activeId) ?? getSessionStatus(id);
  const listed = findSession(activeId) ?? findSession(id) ?? row;
  return {
    id,
    parentId: parentOf(row),
    createdAt: row.created_at,
    endedAt: listed.ended_at,
    ...progressOf(activeId, status, status?.state ?? listed.state),
  };
}

/**
 * A failed session is unexplained as long as no events of it are held. `useActivityHistory` picks
 * the logs to read by this mark, and the table shows no badge of the session's own until then.
 */
const progressOf = (activeId: string, status: SessionStatus | undefined, state: SessionState) => ({
  state,
  unexplained: state === "failed" && getSessionEvents(activeId).length === 0,
  pending: waitsForPerson(status),
  lastEventAt: latest(status?.last_event_at, digestOf(activeId, getSessionEvents(activeId)).last?.at),
  lastError: lastErrorOf(activeId),
  unfinished: status?.unfinished,
});

/** Where the Runtime is elsewhere, no history is listed: what is known of the chats stands in for it. */
function sessionOfChat({ id, value }: RecordRow<"chats">): readonly ActivitySession[] {
  const activeId = value.active_session_id;
  const status = getSessionStatus(activeId) ?? getSessionStatus(id);
  // Without a status there is no state to show, so the chat gives an empty list, which `flatMap`
  // drops.
  if (!status) return [];
  const createdAt = getSessionStatus(id)?.started_at ?? sessionIdTime(id);
  const about = { id, parentId: parentOfSession(id), createdAt, endedAt: null };
  return [{ ...about, ...progressOf(activeId, status, status.state) }];
}

/** Whoever was removed keeps their name with their chats, which stay. */
const formerCoworker = ({ value: { coworker_id: id, coworker_name: name } }: ChatViewRow) =>
  name === undefined ? [] : [{ id, name }];

interface ActivityData {
  readonly records: ActivityRecords;
  /** Sample data in the place of the person's own. */
  readonly preview: ActivityPreview | null;
}

/**
 * Entries without a chat fall out, and the rest are made unique and sorted, so the order on the
 * board does not matter: b, a, b gives a, b.
 */
const waitingChats = ({ waiting }: NeedsYouBoard): readonly string[] =>
  [...new Set(waiting.flatMap(({ chatId }) => chatId ?? []))].toSorted();

/** What the table is made of, read anew with each step of the history's loading. */
export function useActivityHistory(history: ActivityHistory): ActivityData {
  const { pages } = history;
  const { text } = useI18n();
  const preview = useActivityPreview();
  const chats = useCalmChats();
  const projects = useProjects();
  const coworkers = useCoworkers();
  const { sessions: listed } = useCalmSessionList();
  const waiting = useNeedsYouBoard(waitingChats);
  const rows = useMemo(() => withNewSessions(pages, listed), [pages, listed]);
  const isElsewhere = featureOff("localHost");
  // biome-ignore lint/correctness/useExhaustiveDependencies: the sessions are read through the stores' own lookups.
  const readSessions = useCallback(
    () => (isElsewhere ? getChats().flatMap(sessionOfChat) : rows.filter(isTopLevelChat).map(sessionOfRow)),
    [isElsewhere, rows, chats],
  );
  const known = useStoreSelector(calmStatusStore, readSessions);
  // Why a session failed is read after its state is known.
  const reasons = useSessionLogs(
    known.flatMap(({ id, unexplained }) => (unexplained ? activeSessionOf(id) : [])),
  );
  // `known` may have been read before the events arrived. Once any log has entries the sessions
  // are read again, which fills in `lastError` and clears `unexplained`.
  const sessions = useMemo(
    () => (reasons.some((log) => log.length > 0) ? readSessions() : known),
    [reasons, known, readSessions],
  );
  const records = useMemo((): ActivityRecords => {
    const known = new Set([...sessions, ...listed.map(({ session_id: id }) => ({ id }))].map(({ id }) => id));
    // Until the list is there or the pages have ended, a chat that was not found may just lie on
    // an unread page, so none is called gone.
    const isComplete = listed.length > 0 || pages.ended || isElsewhere;
    const named = ({ id, value }: { readonly id: string; readonly value: { readonly name: string } }) => ({
      id,
      name: value.name,
    });
    // Former coworkers come before the present ones: the table looks them up in a map where the
    // last entry of an id wins, so a present name beats the one kept with a chat.
    return {
      sessions,
      chats: chats.map(({ id, value }) => ({
        id,
        projectId: value.project_id,
        coworkerId: value.coworker_id,
        archived: value.archived,
        title: listedChatTitle(value, text),
      })),
      projects: projects.map(named),
      coworkers: [...chats.flatMap(formerCoworker), ...coworkers.map(named)],
      scheduledIds: new Set(chats.flatMap(({ id, value }) => (value.scheduled_for === null ? [] : [id]))),
      gone: isComplete
        ? chats.flatMap(({ id }) => (known.has(id) || parentOfSession(id) !== null ? [] : [id]))
        : [],
      waiting: new Set(waiting),
    };
  }, [sessions, listed, chats, projects, coworkers, pages.ended, isElsewhere, waiting, text]);
  return { records: preview?.records ?? records, preview };
}
