import { readUpTo } from "@mivo/shared/records/read-mark";
import type { Thread } from "@mivo/shared/records/thread";
import { isOpenSessionState, type SessionState } from "@mivo/shared/runtime/protocol/enums";
import { isLater, type Moment } from "@mivo/shared/runtime/protocol/events";
import { wordsOf } from "@mivo/shared/runtime/protocol/message-words";
import { lastMoment, type SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { isAtWork, isRestartMessage } from "@mivo/shared/runtime/session-work";
import { shownChatTitle } from "../stores/chat-title";
import type { ChatViewRow } from "../stores/chats-view";
import type { EventLog } from "../stores/event-log";
import { type StatusDescriptor, sessionStatusDescriptor } from "../stores/session-status";
import { digestOf, isRelayed, isSameMoment, isSilentAt, latestOf, type Said } from "./session-digest";

/** A thread as lists show it. */
export interface ThreadRow {
  readonly id: string;
  readonly title: string;
  readonly archived: boolean;
  readonly lead: NamedCoworker;
  /** Everybody who takes part, the lead first. */
  readonly participants: readonly NamedCoworker[];
  /** The lead's chat, which opens the thread. */
  readonly chatId: string | null;
  readonly unread: boolean;
  /** The sessions at work or done that have something new. */
  readonly unreadSessionIds: readonly string[];
  readonly needsYou: boolean;
  readonly needsYouCount: number;
  /** When something last happened. */
  readonly latest: Moment | null;
  readonly preview: string;
  readonly badge: StatusDescriptor | null;
}

interface NamedCoworker {
  readonly id: string;
  readonly name: string;
}

/** A thread with all that belongs to it. */
export interface ThreadParts {
  readonly id: string;
  readonly value: Thread;
  readonly chats: readonly ChatViewRow[];
  readonly sessionIds: readonly string[];
}

/** Where a thread's row is read from. */
interface ThreadSources {
  readonly statusOf: (sessionId: string) => SessionStatus | undefined;
  /** Of a session that is only listed. */
  readonly stateOf: (sessionId: string) => SessionState | undefined;
  readonly logOf: (sessionId: string) => EventLog;
  readonly coworkerName: (id: string) => string | undefined;
  /** How much waits for the person in a session. */
  readonly waitingIn: (sessionId: string) => number;
  /** The chat or thread that the person reads just now. */
  readonly watched: string | null;
}

export function buildThreadRow(thread: ThreadParts, sources: ThreadSources): ThreadRow {
  const { id, value, chats, sessionIds } = thread;
  const named = (coworkerId: string) => ({
    id: coworkerId,
    name:
      sources.coworkerName(coworkerId) ??
      chats.find((chat) => chat.value.coworker_id === coworkerId)?.value.coworker_name ??
      coworkerId,
  });
  const leadChat = chats.find((chat) => chat.value.coworker_id === value.lead_coworker_id);
  const participants = new Set([value.lead_coworker_id, ...chats.map((chat) => chat.value.coworker_id)]);
  const sessions = sessionIds.map((sessionId) => sessionNews(sessionId, thread, sources));
  const needsYouCount = sessionIds.reduce((sum, sessionId) => sum + sources.waitingIn(sessionId), 0);
  const saidLast = sessions.reduce<Said | null>(
    (last, { said }) => (last && !(said && isLater(said, last)) ? last : said),
    null,
  );
  return {
    id,
    title: shownChatTitle(value.title),
    archived: value.archived,
    lead: named(value.lead_coworker_id),
    participants: [...participants].map(named),
    chatId: leadChat?.id ?? null,
    unread: sources.watched !== id && sessions.some(({ unread }) => unread),
    unreadSessionIds: sessions.filter(({ unreadAndOpen }) => unreadAndOpen).map(({ sessionId }) => sessionId),
    needsYou: needsYouCount > 0,
    needsYouCount,
    latest: latestOf(sessions.map(({ latest }) => latest)),
    preview: saidLast?.text ?? wordsOf({ text: leadChat?.value.first_message ?? "" }),
    badge: threadBadge(thread, leadChat?.value.active_session_id, needsYouCount > 0, sources),
  };
}

interface SessionNews {
  readonly sessionId: string;
  readonly latest: Moment | null;
  readonly said: Said | null;
  readonly unread: boolean;
  readonly unreadAndOpen: boolean;
}

function sessionNews(
  sessionId: string,
  { value, chats }: ThreadParts,
  { statusOf, logOf }: ThreadSources,
): SessionNews {
  const status = statusOf(sessionId);
  const log = logOf(sessionId);
  const digest = digestOf(sessionId, log);
  const { firstMessage } = digest;
  const chat = chats.find((each) => each.id === sessionId)?.value;
  // A teammate's message started the chat, and the thread shows that message where it was written.
  const isStart = Boolean(chat?.started_by_message_id) && firstMessage?.author === "coworker";
  const read = readUpTo(value);
  const isNew = (moment: Moment | null) => moment !== null && (read === null || isLater(moment, read));
  const told = status ? lastMoment(status) : null;
  const isSilent =
    told !== null &&
    ((isStart && firstMessage !== null && isSameMoment(firstMessage, told)) ||
      isSilentAt(log, told, (event) => !isRelayed(event)));
  return {
    sessionId,
    latest: latestOf([told, digest.last]),
    said: digest.lastSaid,
    unread: isNew(digest.threadNews) || (!isStart && isNew(firstMessage)) || (isNew(told) && !isSilent),
    unreadAndOpen: status !== undefined && isNew(told) && isOpenSessionState(status.state),
  };
}

function threadBadge(
  { value, sessionIds }: ThreadParts,
  leadSessionId: string | undefined,
  needsYou: boolean,
  { statusOf, stateOf, logOf }: ThreadSources,
): StatusDescriptor | null {
  const known = (sessionId: string) => statusOf(sessionId)?.state ?? stateOf(sessionId);
  if (value.archived) return sessionStatusDescriptor("done", false, true, false);
  if (needsYou) return sessionStatusDescriptor("running", true, false, false);
  const atWork = sessionIds.map(known).filter(isAtWork);
  if (atWork.length > 0)
    return sessionStatusDescriptor(atWork.includes("running") ? "running" : "stalled", false, false, false);
  const state = leadSessionId === undefined ? undefined : known(leadSessionId);
  if (leadSessionId === undefined || state === undefined) return null;
  const log = logOf(leadSessionId);
  // Why it failed decides what to call it.
  if (state === "failed" && log.length === 0) return null;
  const byRestart = isRestartMessage(digestOf(leadSessionId, log).lastError);
  return sessionStatusDescriptor(state, false, false, byRestart, statusOf(leadSessionId)?.unfinished);
}

/** The latest activity first. */
export const byActivity = (rows: readonly ThreadRow[]): readonly ThreadRow[] =>
  rows.toSorted(({ latest: a }, { latest: b }) =>
    a && b ? Number(isLater(b, a)) - Number(isLater(a, b)) : Number(b !== null) - Number(a !== null),
  );
