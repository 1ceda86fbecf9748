import { z } from "zod";
import type { Chat } from "../../records/chat";
import { readCoworkerMessage } from "./coworker-message";
import { isBareOpening, withoutReplyLanguage } from "./message-markers";

/**
 * Who wrote a message to a coworker: the person, a trained task that they or its schedule started, Mivo itself, or
 * another coworker. Whoever sends a message says so, and its event carries it from then on.
 */
const MESSAGE_AUTHORS = ["person", "task", "app", "coworker"] as const;
export const MessageAuthorSchema = z.enum(MESSAGE_AUTHORS);
export type MessageAuthor = z.infer<typeof MessageAuthorSchema>;

/** What a session's log tells of a message. */
export interface LoggedMessage {
  readonly text: string;
  readonly person_text?: string | undefined;
  readonly author?: MessageAuthor | undefined;
  readonly source?: "spawn" | "send" | "notification" | undefined;
  readonly sender_session_id?: string | undefined;
}

export const authorOf = (message: LoggedMessage): MessageAuthor => message.author ?? inferredAuthor(message);

/** Logs of earlier versions do not say it. `opener`: who wrote the message with which the session began, if known. */
export function inferredAuthor(message: LoggedMessage, opener?: MessageAuthor): MessageAuthor {
  const { text, person_text, source, sender_session_id } = message;
  if (sender_session_id !== undefined) return "coworker";
  if (source === "notification") return "app";
  if (person_text !== undefined) return "person";
  if (source === "spawn" && opener !== undefined) return opener;
  if (readCoworkerMessage(text)) return "coworker";
  if (isBareOpening(text)) return "app";
  return withoutReplyLanguage(text) === text ? "person" : "task";
}

type ChatOpening = Pick<
  Chat,
  "first_message" | "first_message_app_owned" | "scheduled_for" | "started_by_message_id"
>;

/** Who wrote the message with which a chat began. */
export function openingAuthorOf(chat: ChatOpening): MessageAuthor {
  if (chat.started_by_message_id !== null) return "coworker";
  if (chat.scheduled_for !== null) return "task";
  if (chat.first_message_app_owned) return "app";
  const text = chat.first_message ?? "";
  return withoutReplyLanguage(text) === text ? "person" : "task";
}

/** Mivo tells the coworker what the person need not read. What it says in their name has words of its own for them. */
export const isInstruction = (message: LoggedMessage): boolean =>
  authorOf(message) === "app" && message.person_text === undefined;
