/*
 * Draws a bordered box with the role of a note, a title above its body, and fills it with the
 * translated texts that tell of a chat's missing history.
 */
import { useI18n } from "../../i18n/use-i18n";

interface NoteBoxProps {
  readonly title: string;
  readonly body: string;
}

export function NoteBox({ title, body }: NoteBoxProps) {
  return (
    <div
      role="note"
      className="flex flex-col gap-space-2 rounded-lg border border-subtle px-space-14 py-space-12 text-small"
    >
      <p className="font-semibold">{title}</p>
      <p className="text-pretty text-secondary">{body}</p>
    </div>
  );
}

export function HistoryMissingNote() {
  const { text } = useI18n();
  return <NoteBox title={text("chat.history.missing.title")} body={text("chat.history.missing.body")} />;
}
