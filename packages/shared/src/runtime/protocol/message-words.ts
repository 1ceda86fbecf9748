import { messageBody, withoutReplyLanguage } from "./message-markers";
import { parseMessageMarkers } from "./shared-documents";

/** The person's own words of a message as it was sent. */
export const shownText = (text: string): string => withoutReplyLanguage(messageBody(text));

/** What somebody wrote, without what the application added to it. */
export function wordsOf({
  text,
  person_text,
}: {
  readonly text: string;
  readonly person_text?: string | undefined;
}): string {
  const shown = person_text ?? shownText(text);
  return parseMessageMarkers(shown)?.text ?? shown;
}
