import { z } from "zod";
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

/** A chat's record does not say it of the first message, and another version of the Runtime of none. */
export function authorOf(message: LoggedMessage): MessageAuthor {
  const { text, person_text, author, source, sender_session_id } = message;
  if (author) return author;
  if (sender_session_id !== undefined) return "coworker";
  if (source === "notification") return "app";
  if (person_text !== undefined) return "person";
  if (readCoworkerMessage(text)) return "coworker";
  if (isBareOpening(text)) return "app";
  return withoutReplyLanguage(text) === text ? "person" : "task";
}

/** Mivo tells the coworker what the person need not read. What it says in their name has words of its own for them. */
export const isInstruction = (message: LoggedMessage): boolean =>
  authorOf(message) === "app" && message.person_text === undefined;
