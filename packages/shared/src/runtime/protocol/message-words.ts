import { authorOf, type LoggedMessage } from "./message-author";
import { messageBody, withoutReplyLanguage } from "./message-markers";
import { matchMessageMarkers, parseMessageMarkers, type SharedDocuments } from "./shared-documents";

/** A message as it was sent, without what the application added for the coworker alone. */
export function shownText(message: LoggedMessage): string {
  const text = messageBody(message.text);
  return authorOf(message) === "person" ? text : withoutReplyLanguage(text);
}

interface SentMessage extends LoggedMessage {
  readonly attachments?: readonly { readonly name?: string | undefined }[] | null | undefined;
}

/** What somebody wrote in a message, and the files, folders and links that it names beside that. */
export function sentWords(message: SentMessage): SharedDocuments {
  const { person_text, attachments } = message;
  const shown = shownText(message);
  const named = matchMessageMarkers(shown, attachments ?? [], person_text);
  return named ?? { text: person_text ?? shown, targets: [] };
}

/** The words alone, for lists and searches, which know of no files. */
export function wordsOf(message: SentMessage): string {
  const { text } = sentWords(message);
  return parseMessageMarkers(text)?.text ?? text;
}
