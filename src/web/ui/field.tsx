/*
 * Draws the app's text inputs, text areas, selects, search boxes and combobox inputs, all
 * controlled: the owner holds the value and hears of changes through a callback. `Field` adds the
 * label and the note below, makes the ids that tie them to the control, and hands over to
 * `FieldControl`, which picks the element by `kind`. `SearchField` and `ComboboxInput` stand on
 * their own, without a visible note.
 */
import {
  type AriaRole,
  type ClipboardEventHandler,
  type ComponentPropsWithRef,
  type HTMLInputAutoCompleteAttribute,
  type HTMLInputTypeAttribute,
  type ReactNode,
  type Ref,
  useId,
} from "react";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { trackUsage } from "../telemetry/usage";
import { Icon } from "./icon";
import { pressedKey } from "./keys";
import { useReadOnly } from "./read-only";
import { Select } from "./select";
import type { ChoiceTracking } from "./track-choice";

interface FieldCore {
  readonly label: string;
  readonly value: string;
  /**
   * Gets the new text itself, not the event.
   */
  readonly onChange: (value: string) => void;
  readonly disabled?: boolean;
  /** Stands in place of the help. */
  readonly error?: string | null;
  readonly help?: string;
  /** "alert" has an error read out as it comes. */
  readonly errorRole?: AriaRole;
  /** Ids of more that describes the field, besides its help or error. */
  readonly describedBy?: string;
}

interface InputFieldProps extends FieldCore {
  readonly kind: "input";
  readonly type?: HTMLInputTypeAttribute;
  readonly placeholder?: string;
  readonly autoComplete?: HTMLInputAutoCompleteAttribute;
  readonly required?: boolean;
  /** What is typed here never leaves the page in a report. */
  readonly private?: boolean;
  readonly onPaste?: ClipboardEventHandler<HTMLInputElement>;
  /** A button inside the end of the field. */
  readonly action?: ReactNode;
  readonly ref?: Ref<HTMLInputElement>;
}

interface TextAreaFieldProps extends FieldCore {
  readonly kind: "textarea";
  readonly placeholder?: string;
  /**
   * Three when left out.
   */
  readonly rows?: number;
  readonly maxLength?: number;
  /** Stays usable while the page shows its read-only copy. */
  readonly availableReadOnly?: boolean;
  readonly ref?: Ref<HTMLTextAreaElement>;
}

interface SelectFieldProps extends FieldCore, ChoiceTracking {
  readonly kind: "select";
  readonly options: readonly {
    readonly value: string;
    readonly label: string;
    readonly disabled?: boolean;
  }[];
}

/**
 * `kind` tells the three apart, so options are accepted only for a select and `rows` only for a
 * text area.
 */
type FieldProps = InputFieldProps | TextAreaFieldProps | SelectFieldProps;

/**
 * Border colour and right padding are missing here on purpose of use: both depend on the single
 * field, which adds them beside this string.
 */
const TEXT_CLASSES =
  "w-full min-w-0 rounded-md border bg-surface pl-space-14 text-body text-primary transition-colors duration-(--duration-fast) ease-out placeholder:text-secondary disabled:cursor-not-allowed disabled:opacity-50 pointer-coarse:text-field-touch";

/** A labelled control with a line of help or of what is wrong below it. */
export function Field(props: FieldProps) {
  const { label, help, error, errorRole } = props;
  const id = useId();
  // An error hides the help. `||` also lets an empty error fall through: with error "" and help
  // "Optional", the note is "Optional" and nothing is marked as wrong.
  const note = error || help;
  // Stays empty without a note, so the control never points to a paragraph that is not drawn. With
  // `describedBy` "more" and a note, the control gets "more" and the note's id, parted by a space;
  // with neither, it gets no attribute.
  const noteId = note && `${id}-note`;
  return (
    <div className="flex min-w-0 flex-col gap-space-6">
      <label htmlFor={id} className="font-semibold text-small">
        {label}
      </label>
      <FieldControl
        props={props}
        id={id}
        describedBy={[props.describedBy, noteId].filter(Boolean).join(" ") || undefined}
      />
      {note && (
        <p
          id={noteId}
          role={error ? errorRole : undefined}
          className={`wrap-anywhere text-caption ${error ? "text-danger" : "text-secondary"}`}
        >
          {note}
        </p>
      )}
    </div>
  );
}

interface FieldControlProps {
  readonly props: FieldProps;
  readonly id: string;
  readonly describedBy: string | undefined;
}

/**
 * Expects ids that `Field` has already made and joined. Only the two text kinds apply the
 * read-only state here; a select is handed its own `disabled` alone.
 */
function FieldControl({ props, id, describedBy }: FieldControlProps) {
  // Asked for before the branches, since a hook has to run on every render, whatever the kind.
  const readOnly = useReadOnly();
  const invalid = Boolean(props.error);
  // Returning here narrows `props` to the two text kinds, which is what lets `common` read
  // `placeholder`.
  if (props.kind === "select")
    return (
      <Select
        id={id}
        value={props.value}
        onChange={props.onChange}
        describedBy={describedBy}
        invalid={invalid}
        disabled={props.disabled}
        track={props.track}
        reportValue={props.reportValue}
        look="form"
        className="w-full"
      >
        {props.options.map((option) => (
          <option key={option.value} value={option.value} disabled={option.disabled}>
            {option.label}
          </option>
        ))}
      </Select>
    );

  // Spread first into either element, so that what follows it there can override it.
  // `aria-invalid` is left out rather than set to false.
  const common = {
    id,
    value: props.value,
    placeholder: props.placeholder,
    disabled: props.disabled || readOnly,
    "aria-describedby": describedBy,
    "aria-invalid": invalid || undefined,
  };
  const border = invalid ? "border-danger" : "border-control";
  // The `disabled` after the spread replaces the common one: with `availableReadOnly` a text area
  // can still be typed in on a read-only page, unless it is disabled itself.
  if (props.kind === "textarea")
    return (
      <textarea
        {...common}
        ref={props.ref}
        disabled={props.disabled || (readOnly && !props.availableReadOnly)}
        rows={props.rows ?? 3}
        maxLength={props.maxLength}
        onChange={({ target }) => props.onChange(target.value)}
        className={`resize-y py-space-10 pr-space-14 ${border} ${TEXT_CLASSES}`}
      />
    );
  // The action lies over the end of the input, so the wider right padding keeps typed text from
  // running beneath it.
  return (
    <div className="relative flex items-center">
      <input
        {...common}
        ref={props.ref}
        type={props.type ?? "text"}
        autoComplete={props.autoComplete}
        required={props.required}
        data-private={props.private ? "true" : undefined}
        onPaste={props.onPaste}
        onChange={({ target }) => props.onChange(target.value)}
        className={`h-control-lg ${props.action ? "pr-space-48" : "pr-space-14"} ${border} ${TEXT_CLASSES}`}
      />
      {props.action && <span className="absolute right-space-4 flex">{props.action}</span>}
    </div>
  );
}

interface SearchFieldProps {
  /** Accessible name and placeholder. */
  readonly label: string;
  readonly value: string;
  readonly onChange: (value: string) => void;
  /** Id of the text that says why the search failed. */
  readonly errorId?: string;
  /** Escape empties the field before it reaches what is around it. */
  readonly clearOnEscape?: boolean;
  /** As wide as there is room. */
  readonly full?: boolean;
}

export function SearchField({
  label,
  value,
  onChange,
  errorId,
  clearOnEscape = false,
  full = false,
}: SearchFieldProps) {
  // The label wraps icon and input, so a click anywhere in the frame focuses the input.
  return (
    <label
      className={`flex h-control min-h-control min-w-0 cursor-text items-center gap-space-8 rounded-md border bg-surface px-space-10 text-secondary has-focus-visible:outline-(length:--spacing-space-2) has-focus-visible:outline-focus-ring has-focus-visible:outline-offset-2 pointer-coarse:h-control-lg pointer-coarse:min-h-control-lg ${errorId ? "border-danger" : "border-control"} ${full ? "w-full flex-1" : "mivo-search-field"}`}
    >
      <Icon name="search" size={15} />
      <input
        type="text"
        inputMode="search"
        aria-label={label}
        placeholder={label}
        value={value}
        aria-invalid={errorId ? true : undefined}
        aria-describedby={errorId}
        onChange={({ target }) => onChange(target.value)}
        onKeyDown={(event) => {
          // With "ab" typed, the first Escape empties the field and the second, finding it empty,
          // goes on to whatever is around. A key that belongs to a half-typed character comes as
          // null and passes too.
          if (pressedKey(event) !== "Escape" || !clearOnEscape || value === "") return;
          // Around the field there may be a dialog, which the browser itself would close.
          event.preventDefault();
          // Handlers further out must not take the same press as theirs.
          event.stopPropagation();
          onChange("");
        }}
        className="h-full min-w-0 flex-1 text-ellipsis bg-transparent text-primary text-small outline-none placeholder:text-secondary pointer-coarse:text-field-touch"
      />
    </label>
  );
}

/**
 * Makes `aria-expanded` required, which is optional among the usual input props.
 */
interface ComboboxInputProps extends ComponentPropsWithRef<"input"> {
  /** The message key under which clicks are counted. */
  readonly track: MessageKey;
  readonly "aria-expanded": boolean;
}

/** The text field of a list that its owner draws and moves in. */
export function ComboboxInput({ track, onClick, ...input }: ComboboxInputProps) {
  // The order matters: an owner can replace what stands before the spread, such as `autoComplete`,
  // but not the role, the list semantics or the counting click handler after it.
  return (
    <input
      type="text"
      autoComplete="off"
      {...input}
      role="combobox"
      aria-expanded={input["aria-expanded"]}
      aria-autocomplete="list"
      onClick={(event) => {
        // Counted before the owner's handler runs, so a handler that throws does not lose the
        // count.
        trackUsage("action", track);
        onClick?.(event);
      }}
    />
  );
}
