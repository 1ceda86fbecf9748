import { MEMORY_NOTE_TEXT_MAX } from "@mivo/shared/runtime/state-requests";
import { type ReactNode, useLayoutEffect, useRef } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { AlertLine } from "../../ui/dialog";
import { pressedKey } from "../../ui/keys";
import { useReadOnly } from "../../ui/read-only";

interface MemoryNoteEditorProps {
  readonly label: string;
  readonly placeholder?: string;
  readonly value: string;
  readonly onChange: (value: string) => void;
  /** What Enter does; null while there is nothing to save. */
  readonly onSave: (() => void) | null;
  readonly disabled: boolean;
  /** The person opened the field to write in it. */
  readonly autoFocus?: boolean;
  /** What stands below the text. */
  readonly children: ReactNode;
}

/** A note is one line of the file, however long, so what is pasted loses its line breaks. */
export function MemoryNoteEditor(props: MemoryNoteEditorProps) {
  const { label, placeholder, value, onChange, onSave, disabled, autoFocus = false, children } = props;
  const { text } = useI18n();
  const isReadOnly = useReadOnly();
  const field = useRef<HTMLTextAreaElement>(null);
  useLayoutEffect(() => {
    if (!autoFocus || !field.current) return;
    const end = field.current.value.length;
    field.current.focus();
    field.current.setSelectionRange(end, end);
  }, [autoFocus]);
  return (
    <div className="flex flex-col rounded-lg border border-control bg-surface has-[textarea:focus-visible]:outline-(length:--spacing-space-2) has-[textarea:focus-visible]:outline-focus-ring has-[textarea:focus-visible]:outline-offset-2">
      <textarea
        ref={field}
        rows={2}
        aria-label={label}
        placeholder={placeholder}
        value={value}
        disabled={isReadOnly}
        // Disabled it would lose the focus, and the next note with it.
        readOnly={disabled}
        onChange={({ target }) => onChange(target.value.replace(/\s*[\r\n]+\s*/g, " "))}
        onKeyDown={(event) => {
          if (pressedKey(event) !== "Enter") return;
          event.preventDefault();
          onSave?.();
        }}
        className="field-sizing-content min-h-control-lg w-full resize-none bg-transparent px-space-14 pt-space-12 text-body text-primary outline-none placeholder:text-secondary disabled:cursor-not-allowed disabled:text-secondary pointer-coarse:text-field-touch"
      />
      {value.trim().length > MEMORY_NOTE_TEXT_MAX && (
        <div className="px-space-14 pt-space-8">
          <AlertLine>{text("common.tooLong")}</AlertLine>
        </div>
      )}
      <div className="flex flex-wrap items-center gap-space-8 p-space-10">{children}</div>
    </div>
  );
}
