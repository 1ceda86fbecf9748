import type { Chat } from "@mivo/shared/records/chat";
import { limitsTextOrNone } from "@mivo/shared/records/limits-told";
import { LIMIT_CONTEXT_END, LIMIT_CONTEXT_START } from "@mivo/shared/runtime/protocol/message-markers";
import { useEffect } from "react";
import { changeRecord } from "../stores/record-write";
import { findChat, useHardLimits } from "../stores/records";
import { limitCompileState, limitsOf } from "./compile";
import { collectLimitsText } from "./limits-text";
import { scopeOf } from "./verify";

// A coworker knows its limits from the start of its chat. Of a change it hears with the person's next message.

type LimitContext = NonNullable<Chat["limit_context"]>;

/** Changes whenever the coworker of the chat has other limits. */
const limitsSourceKey = (chat: Chat): string =>
  JSON.stringify(
    limitsOf(scopeOf(chat))
      .map(({ id, value: { text, mode = "enforced", policy } }) => [id, text, mode, policy])
      .sort(([one = ""], [other = ""]) => (String(one) < String(other) ? -1 : 1)),
  );

/** What the chat's coworker has to know of its limits, and what that follows from; null where it cannot be read. */
async function readChatLimits(
  chat: Chat,
): Promise<{ readonly current: string; readonly source: string } | null> {
  const source = limitsSourceKey(chat);
  const text = await collectLimitsText(scopeOf(chat), chat.training === "change");
  return typeof text === "string" ? { current: limitsTextOrNone(text), source } : null;
}

/** Notes that in the chat; nothing before its limits are worked out. False where it cannot be read. */
export async function refreshLimitContext(chatId: string): Promise<boolean> {
  const chat = findChat(chatId)?.value;
  if (!chat?.limit_context || chat.archived || limitCompileState(scopeOf(chat)) !== null) return true;
  if (chat.limit_context.source === limitsSourceKey(chat)) return true;
  const limits = await readChatLimits(chat);
  if (!limits) return false;
  const now = findChat(chatId)?.value;
  if (!now?.limit_context || limitsSourceKey(now) !== limits.source) return true;
  return limits.current === now.limit_context.current || changeLimitContext(chatId, limits);
}

/** Keeps that up to date while the person has the chat open. */
export function useLimitContext(chatId: string): void {
  const limits = useHardLimits();
  // biome-ignore lint/correctness/useExhaustiveDependencies: any change of a limit may concern the chat.
  useEffect(() => void refreshLimitContext(chatId), [chatId, limits]);
}

/** What the coworker has yet to hear of its limits; null where it knows them. */
export function untoldLimits({ limit_context: context }: Pick<Chat, "limit_context">): string | null {
  if (!context) return null;
  const { current, delivered, submission } = context;
  return delivered === current || submission?.text === current ? null : current;
}

/** The message with what its coworker has to know of its limits. */
export const withLimitContext = (limits: string, message: string): string =>
  LIMIT_CONTEXT_START + limits + LIMIT_CONTEXT_END + message;

/** The coworker of the chat has been told. */
export function limitContextDelivered(chatId: string, limits: string): void {
  void changeLimitContext(chatId, { delivered: limits });
}

const changeLimitContext = (chatId: string, change: Partial<LimitContext>): Promise<boolean> =>
  changeRecord("chats", chatId, (chat) =>
    chat.limit_context ? { ...chat, limit_context: { ...chat.limit_context, ...change } } : chat,
  );
