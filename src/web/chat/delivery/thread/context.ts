import {
  messageBody,
  THREAD_CONTEXT_END,
  THREAD_CONTEXT_START,
} from "@mivo/shared/runtime/protocol/message-markers";
import { onAppDataReset } from "../../../stores/lifecycle";
import type { ThreadContext } from "../../../stores/message";
import { findChat, findThread } from "../../../stores/records";
import { getSessionEvents } from "../../../stores/session-events";
import { countDones } from "../../../stores/turn-ends";

// The lead of a thread is told with its next message what was said to the others.

interface ThreadMessage {
  readonly key: string;
  readonly sender: string;
  readonly text: string;
}

const unseen = new Map<string, readonly ThreadMessage[]>();

onAppDataReset(clearThreadContextQueue);

export function clearThreadContextQueue(): void {
  unseen.clear();
}

export function rememberThreadMessage(threadId: string, message: ThreadMessage): void {
  const messages = unseen.get(threadId) ?? [];
  if (!messages.some(({ key }) => key === message.key)) unseen.set(threadId, [...messages, message]);
}

/** Whether the chat is that of its thread's lead. */
export function leadsThread(chatId: string): boolean {
  const chat = findChat(chatId)?.value;
  const thread = findThread(chat?.thread_id);
  return thread !== undefined && thread.value.lead_coworker_id === chat?.coworker_id;
}

/** What a message to the lead tells beside its text: undefined outside threads, null where there is nothing new. */
export function threadContextFor(chatId: string, text: string): ThreadContext | null | undefined {
  const threadId = findChat(chatId)?.value.thread_id;
  if (!threadId) return undefined;
  const messages = unseen.get(threadId) ?? [];
  if (messages.length === 0) return null;
  const lines = messages.map((message) => JSON.stringify({ sender: message.sender, text: message.text }));
  return {
    message: THREAD_CONTEXT_START + lines.join("\n") + THREAD_CONTEXT_END + text,
    keys: messages.map(({ key }) => key),
  };
}

/** What a message told of its thread, by its text in the session's log; undefined where that was nothing. */
export function threadContextFromText(text: string): ThreadContext | undefined {
  const body = messageBody(text);
  const before = text.slice(0, text.length - body.length);
  const start = before.indexOf(THREAD_CONTEXT_START);
  const end = before.indexOf(THREAD_CONTEXT_END, start);
  if (start === -1 || end === -1) return undefined;
  return { message: before.slice(start, end) + THREAD_CONTEXT_END + body, keys: [] };
}

export function consumeThreadContext(chatId: string, context: ThreadContext | null | undefined): void {
  const threadId = findChat(chatId)?.value.thread_id;
  if (!context || !threadId) return;
  const rest = (unseen.get(threadId) ?? []).filter(({ key }) => !context.keys.includes(key));
  if (rest.length > 0) unseen.set(threadId, rest);
  else unseen.delete(threadId);
}

/** How many turns have ended over all sessions of the chat. */
export function chatDoneCount(chatId: string): number {
  const sessions = findChat(chatId)?.value.session_ids ?? [chatId];
  return sessions.reduce((count, id) => count + countDones(getSessionEvents(id)), 0);
}
