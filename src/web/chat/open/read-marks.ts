import type { Chat } from "@mivo/shared/records/chat";
import { readUpTo } from "@mivo/shared/records/read-mark";
import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import { isLater, type Moment } from "@mivo/shared/runtime/protocol/events";
import { useCallback, useEffect, useRef } from "react";
import { useStoreSelector } from "../../hooks/use-store";
import { useProjectThreads } from "../../needs-you/board";
import { isNews } from "../../needs-you/session-digest";
import type { EventLog } from "../../stores/event-log";
import { saveReadMark } from "../../stores/read-marks";
import { saveRecord } from "../../stores/record-write";
import { findChat, type getThreads, threadsStore } from "../../stores/records";
import { watchThread } from "../../sync/session-histories";

/** How long something new must be on screen before it counts as read. */
export const READ_MARK_DELAY = 1000;

/** Marks the chat read while it is on screen. A chat of a project is read with its thread. */
export function useReadMarkers(chatId: string | null, chat: Chat | null, events: EventLog): void {
  const isMarked = chat !== null && chat.project_id === null && !chat.archived;
  useReadMark(
    isMarked ? chatId : null,
    chat && readUpTo(chat),
    isMarked ? (events.findLast(isNews) ?? null) : null,
    (id, upTo) => saveReadMark("chats", id, upTo),
  );

  const threadId = chat?.thread_id ?? null;
  const selectThread = useCallback(
    (threads: ReturnType<typeof getThreads>) => threads.find(({ id }) => id === threadId)?.value ?? null,
    [threadId],
  );
  const thread = useStoreSelector(threadsStore, selectThread);
  const row = useProjectThreads(thread?.project_id ?? null).find(({ id }) => id === threadId);
  useReadMark(
    thread === null || thread.archived ? null : threadId,
    thread && readUpTo(thread),
    row?.latest ?? null,
    (id, upTo) => saveReadMark("threads", id, upTo),
  );
}

/** Marks a record read: at once when it never was, else after a moment, or when the person leaves before that. */
export function useReadMark(
  id: string | null,
  lastRead: Moment | null,
  lastActivity: Moment | null,
  save: (id: string, seen: Moment | null) => void,
): void {
  const latest = useRef({ save, lastRead, lastActivity });
  useEffect(() => {
    latest.current = { save, lastRead, lastActivity };
  });
  useEffect(() => (id === null ? undefined : watchThread(id)), [id]);
  // What came while the last mark was being saved has been on screen as well.
  useEffect(() => {
    if (id === null) return;
    return () => {
      const left = latest.current;
      if (isUnreadSince(left.lastRead, left.lastActivity)) left.save(id, left.lastActivity);
    };
  }, [id]);
  const isUnread = id !== null && isUnreadSince(lastRead, lastActivity);
  const isNew = lastRead === null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: what came while a mark was being saved needs the next one.
  useEffect(() => {
    if (id === null || !isUnread) return;
    const mark = () => latest.current.save(id, latest.current.lastActivity);
    if (isNew) {
      mark();
      return;
    }
    const timer = setTimeout(mark, READ_MARK_DELAY);
    return () => clearTimeout(timer);
  }, [id, isUnread, isNew, lastRead?.at, lastRead?.place]);
}

const isUnreadSince = (lastRead: Moment | null, lastActivity: Moment | null): boolean =>
  lastRead === null || (lastActivity !== null && isLater(lastActivity, lastRead));

/** Notes that the person has seen the result of the chat's work. */
export function useResultSeen(
  chatId: string | null,
  chat: Chat | null,
  state: SessionState | undefined,
  events: EventLog,
): void {
  const isDue =
    chat !== null &&
    !chat.archived &&
    !chat.result_seen &&
    state === "done" &&
    events.findLast(({ type }) => type === "done") !== undefined;
  useEffect(() => {
    if (isDue && chatId !== null) markResultSeen(chatId);
  }, [isDue, chatId]);
}

/** What could not be stored is still to be seen. */
export function markResultSeen(chatId: string): void {
  const value = findChat(chatId)?.value;
  if (!value || value.result_seen) return;
  void saveRecord("chats", chatId, { ...value, result_seen: true }, value, { operation: "result-seen" });
}
