import { messageBody, withoutReplyLanguage } from "./message-markers";
import { matchMessageMarkers, parseMessageMarkers, type SharedDocuments } from "./shared-documents";

/** A message as it was sent, without what the application added for the coworker alone. */
export const shownText = (text: string): string => withoutReplyLanguage(messageBody(text));

interface SentMessage {
  readonly text: string;
  readonly person_text?: string | undefined;
  readonly attachments?: readonly { readonly name?: string | undefined }[] | null | undefined;
}

/** What somebody wrote in a message, and the files, folders and links that it names beside that. */
export function sentWords({ text, person_text, attachments }: SentMessage): SharedDocuments {
  const shown = shownText(text);
  const named = matchMessageMarkers(shown, attachments ?? [], person_text);
  return named ?? { text: person_text ?? shown, targets: [] };
}

/** The words alone, for lists and searches, which know of no files. */
export function wordsOf(message: SentMessage): string {
  const { text } = sentWords(message);
  return parseMessageMarkers(text)?.text ?? text;
}
