import { type Chat, isTrainingChat } from "@mivo/shared/records/chat";
import { isOpenSessionState } from "@mivo/shared/runtime/protocol/enums";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { isAtWork } from "@mivo/shared/runtime/session-work";
import { useEffect, useMemo, useRef } from "react";
import type { EventLog } from "../../stores/event-log";
import {
  type OutgoingEntry,
  releaseQueuedMessages,
  SEND_QUEUE_LIMIT,
  setDeliveryState,
} from "../../stores/send-queue";
import { useSessionEvents } from "../../stores/session-events";
import { turnDoneAfter } from "../../stores/session-status";
import { countDones } from "../../stores/turn-ends";
import { markSessionsOpened } from "../../sync/copied-sessions";
import { closeFocusedSession, focusChat } from "../../sync/session-follower";
import { outgoingTurnIndex } from "../transcript/model/events";
import { readSession } from "../transcript/model/turns";
import { useReadMarkers, useResultSeen } from "./read-marks";
import { type ChatViewSource, chatSessionIds } from "./view-source";

interface ShownChat {
  /** The chat's id, which is its first session's. */
  readonly chatId: string;
  readonly activeId: string;
  readonly chat: Chat | null;
}

interface ChatViewOptions {
  /** The history is read, and comes from the Runtime. */
  readonly historyReady: boolean;
  /** A preview shows: nothing is written. */
  readonly staged: boolean;
  /** The event to which a link led. */
  readonly at?: number | undefined;
}

export interface ChatViewState {
  readonly source: ChatViewSource;
  /** How many turns have ended. */
  readonly dones: number;
  /** The log of the active session. */
  readonly activeEvents: EventLog;
  /** The log holds the end of the turn that the status still tells of as running. */
  readonly turnFinished: boolean;
}

/** Follows the chat while it is on screen, and notes what the person has seen of it. */
export function useChatViewState(
  { chatId, activeId, chat }: ShownChat,
  given: ChatViewSource,
  { historyReady, staged, at }: ChatViewOptions,
): ChatViewState {
  const isTraining = chat !== null && isTrainingChat(chat);
  const source = useMemo(
    (): ChatViewSource => (isTraining ? { ...given, archived: true, status: null, outgoing: [] } : given),
    [given, isTraining],
  );
  const { events, segments, status, outgoing } = source;
  const activeLog = useSessionEvents(segments ? activeId : null);
  const activeEvents = segments ? activeLog : events;
  const dones = segments
    ? segments.reduce((sum, segment) => sum + countDones(segment.events), 0)
    : countDones(events);

  const marks = historyReady && !staged && !isTraining;
  useReadMarkers(marks ? chatId : null, marks ? chat : null, events);
  useResultSeen(marks ? chatId : null, marks ? chat : null, status?.state, activeEvents);
  const turnFinished = useTurnFinished(activeId, status, activeEvents);

  const sessionIds = chatSessionIds(chat, chatId).join();
  const continuation = chat?.pending_continuation?.request_id;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a move to another session or event reads the history again.
  useEffect(() => {
    if (staged) return;
    markSessionsOpened(sessionIds.split(","));
    focusChat(chatId);
  }, [chatId, sessionIds, continuation, at, staged]);
  useEffect(() => (staged ? undefined : () => closeFocusedSession(chatId)), [chatId, staged]);

  useEffect(() => {
    if (historyReady && !staged)
      settleQueue(chatId, segments?.map((segment) => segment.events) ?? [events], outgoing);
  }, [historyReady, staged, chatId, segments, events, outgoing]);

  return { source, dones, activeEvents, turnFinished };
}

/** The status may be behind the log: a turn that ended since the session was last done is over. */
function useTurnFinished(activeId: string, status: SessionStatus | null, events: EventLog): boolean {
  const lastDone = useRef(new Map<string, number>());
  useEffect(() => {
    if (status?.state === "done") lastDone.current.set(activeId, events.at(-1)?.seq ?? 0);
  }, [activeId, status, events]);
  return (
    status !== null &&
    isAtWork(status.state) &&
    turnDoneAfter(events, status, lastDone.current.get(activeId) ?? 0)
  );
}

/** Tells the send queue which of its messages the sessions have taken, and which will not arrive. */
function settleQueue(chatId: string, logs: readonly EventLog[], messages: readonly OutgoingEntry[]): void {
  if (messages.length === 0) return;
  const queued = messages.filter((message) => message.queued);
  const taken = new Set<number>();
  for (const log of logs) {
    const reading = readSession(log);
    for (const id of outgoingTurnIndex(reading, queued).keys()) taken.add(id);
    for (const { message } of messages) {
      const state = reading.messages.get(message.key)?.delivery?.payload.state;
      if (state === "cancelled" || state === "uncertain") setDeliveryState(chatId, message.key, state);
    }
  }
  releaseQueuedMessages(chatId, taken);
}

/** How many messages wait for the session, and whether it takes no more. */
export function queueState(status: Pick<SessionStatus, "state" | "pending"> | null | undefined): {
  readonly count: number;
  readonly full: boolean;
} {
  const { state = "done", pending = [] } = status ?? {};
  // What a stop holds back goes out with the next message.
  const isHeldBack = pending.some(({ reason }) => reason === "waiting_for_send");
  const count = pending.length;
  return { count, full: isOpenSessionState(state) && !isHeldBack && count >= SEND_QUEUE_LIMIT };
}
