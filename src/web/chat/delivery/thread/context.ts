import { THREAD_CONTEXT_END, THREAD_CONTEXT_START } from "@mivo/shared/runtime/protocol/message-markers";
import { onAppDataReset } from "../../../stores/lifecycle";
import { findChat, findThread } from "../../../stores/records";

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

/** A message behind what was said in its thread, and the keys of what that was. */
interface ThreadContext {
  readonly message: string;
  readonly keys: readonly string[];
}

/** What the lead of a thread is told with its next message; null for everybody else, and where there is nothing new. */
export function threadContextFor(chatId: string, text: string): ThreadContext | null {
  const messages = leadsThread(chatId) ? (unseen.get(findChat(chatId)?.value.thread_id ?? "") ?? []) : [];
  if (messages.length === 0) return null;
  const lines = messages.map((message) => JSON.stringify({ sender: message.sender, text: message.text }));
  return {
    message: THREAD_CONTEXT_START + lines.join("\n") + THREAD_CONTEXT_END + text,
    keys: messages.map(({ key }) => key),
  };
}

/** The lead has been told. */
export function consumeThreadContext(chatId: string, { keys }: ThreadContext): void {
  const threadId = findChat(chatId)?.value.thread_id ?? "";
  const rest = (unseen.get(threadId) ?? []).filter(({ key }) => !keys.includes(key));
  if (rest.length > 0) unseen.set(threadId, rest);
  else unseen.delete(threadId);
}
