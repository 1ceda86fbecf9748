import type { Chat } from "@mivo/shared/records/chat";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { useMemo } from "react";
import { useChatValue } from "../../stores/records";
import { type SendQueue, useSendQueue } from "../../stores/send-queue";
import { useSessionStatus } from "../../stores/sessions";
import { type ChatHistoryState, useChatHistoryState } from "./history-state";
import { type ChatViewSource, chatSessionIds, useChatModel } from "./view-source";
import { queueState } from "./view-state";

/** What the screen of one chat reads from the stores. It changes only with what concerns this chat. */
export interface ChatScreenData {
  /** null for a session without a chat. */
  readonly chat: Chat | null;
  readonly activeId: string;
  readonly status: SessionStatus | undefined;
  readonly queue: SendQueue;
  /** How many messages wait for the active session, and whether it takes no more. */
  readonly capacity: ReturnType<typeof queueState>;
  readonly history: ChatHistoryState;
  readonly source: ChatViewSource;
}

/** The proposal cards read their own state, which changes often. */
const withoutProposalState = ({ onboarding_apply: _, ...chat }: Chat): Chat => chat;

export function useChatScreenData(chatId: string): ChatScreenData {
  const chat = useChatValue(chatId, withoutProposalState) ?? null;
  const activeId = chat?.active_session_id ?? chatId;
  const status = useSessionStatus(activeId);
  const queue = useSendQueue(chatId);
  const capacity = queueState(status);
  const history = useChatHistoryState(
    chatId,
    activeId,
    chatSessionIds(chat, chatId),
    status?.last_event_at ?? null,
  );
  const { full } = capacity;
  const source = useChatModel(
    chatId,
    useMemo(() => ({ messages: queue.messages, full }), [queue.messages, full]),
  );
  return { chat, activeId, status, queue, capacity, history, source };
}
