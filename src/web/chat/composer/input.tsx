import { useEffect, useId, useRef } from "react";
import { useReadOnly } from "../../ui/read-only";
import { useComposerFocus } from "./focus";
import { ComposerHint } from "./hint";
import { SendButton, useSendKey } from "./send-key";

/** Asks once for the text field's focus, with the caret at this place. */
export interface FocusRequest {
  readonly caret: number;
}

export interface ComposerProps {
  /** Accessible name of the text field. */
  readonly label: string;
  readonly placeholder: string;
  readonly value: string;
  readonly onChange: (text: string) => void;
  readonly onBlur?: () => void;
  readonly onSend: () => void;
  readonly sendLabel: string;
  readonly sendTitle?: string | undefined;
  readonly workingHint?: string | undefined;
  readonly keyHint?: boolean;
  /** A message is on its way; until that is decided no other can be sent. */
  readonly pendingLabel?: string | undefined;
  readonly disabled?: boolean;
  readonly sendDisabled?: boolean;
  readonly focusRequest?: FocusRequest | null;
}

/** The message box. */
export function ComposerInput(props: ComposerProps) {
  const { value, onSend, pendingLabel, sendLabel, sendDisabled = false, focusRequest = null } = props;
  const isReadOnly = useReadOnly();
  const disabled = (props.disabled ?? false) || isReadOnly;
  const hintId = useId();
  const placeholderId = useId();
  const field = useRef<HTMLTextAreaElement>(null);
  const box = useComposerFocus(disabled);
  const blocked = disabled || sendDisabled || pendingLabel !== undefined || value.trim() === "";
  const { mode, keySend } = useSendKey({ blocked, onSend });

  const answered = useRef<FocusRequest | null>(null);
  useEffect(() => {
    if (!focusRequest || answered.current === focusRequest || disabled) return;
    answered.current = focusRequest;
    field.current?.focus({ preventScroll: true });
    field.current?.setSelectionRange(focusRequest.caret, focusRequest.caret);
  }, [focusRequest, disabled]);

  return (
    <div className="flex min-w-0 flex-col gap-space-6">
      <div
        ref={box}
        data-toast-floor
        className="flex items-end gap-space-4 rounded-xl border border-control bg-surface p-space-4 transition-colors duration-(--duration-fast) ease-out focus-within:border-focus-ring"
      >
        <div className="relative my-[calc((var(--spacing-control)-var(--spacing-composer-line))/2)] flex min-w-0 flex-1 text-body leading-composer-line pointer-coarse:text-field-touch">
          {/* A text area cannot shorten a placeholder of its own. */}
          {value === "" && (
            <span
              id={placeholderId}
              aria-hidden="true"
              className="pointer-events-none absolute inset-x-space-10 truncate text-secondary"
            >
              {props.placeholder}
            </span>
          )}
          <textarea
            ref={(node) => {
              field.current = node;
            }}
            dir="auto"
            rows={1}
            value={value}
            disabled={disabled}
            aria-label={props.label}
            aria-describedby={`${placeholderId} ${hintId}`}
            onChange={({ target }) => props.onChange(target.value)}
            onBlur={props.onBlur}
            onKeyDown={keySend}
            className="field-sizing-content max-h-[calc(8*var(--spacing-composer-line))] min-w-0 flex-1 resize-none overflow-y-auto bg-transparent px-space-10 text-primary outline-none disabled:cursor-not-allowed"
          />
        </div>
        <SendButton
          label={pendingLabel ?? sendLabel}
          title={props.sendTitle}
          disabled={blocked}
          onSend={onSend}
        />
      </div>
      <ComposerHint
        hintId={hintId}
        enterMode={mode}
        workingHint={props.workingHint}
        keyHint={props.keyHint ?? true}
        pendingLabel={pendingLabel}
      />
    </div>
  );
}
