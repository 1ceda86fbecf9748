/*
 * Renders labelled radio and checkbox inputs whose state belongs to the owner: nothing here stores
 * a choice. A change in the browser is first counted for usage, then handed to the owner's
 * callback, and the input shows it once the owner passes new props. The grouped radios and the
 * checkbox also ask whether the page is read-only and disable themselves then. The last export
 * only builds classes, for selectable boxes drawn elsewhere.
 */
import type { ReactNode, Ref } from "react";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { trackUsage } from "../telemetry/usage";
import { useReadOnly } from "./read-only";
import { type ChoiceTracking, trackChoice } from "./track-choice";

interface RadioGroupProps<Value extends string> extends ChoiceTracking {
  readonly legend: string;
  readonly hiddenLegend?: boolean;
  /**
   * Shared by the inputs of the group. Two groups in the same form need different names, or the
   * browser treats them as one.
   */
  readonly name: string;
  /**
   * Null matches no option, so the group starts with nothing checked.
   */
  readonly value: Value | null;
  readonly onChange: (value: Value) => void;
  /**
   * Values must be unique: each is the React key and is compared with the group's value to find
   * the checked option.
   */
  readonly options: readonly {
    readonly value: Value;
    readonly title: ReactNode;
    /** A word at the end of the title's line. */
    readonly meta?: ReactNode;
    readonly description?: ReactNode;
  }[];
  /** One box with lines between the options, in place of a card for each. */
  readonly flush?: boolean;
}

/**
 * Value is inferred from the caller's types, so onChange receives the caller's own union and not a
 * plain string. The fieldset disables the inputs inside it together.
 */
export function RadioGroup<Value extends string>(props: RadioGroupProps<Value>) {
  const { options, value, flush = false } = props;
  const readOnly = useReadOnly();
  // In a flush group each option but the first draws its top border, so three options get two
  // lines. The outer box supplies the surrounding border.
  const card = flush ? "not-first:border-subtle not-first:border-t" : "rounded-lg border";
  // Flush options change only their background; border colours here would recolour the dividing
  // lines.
  const colors = (checked: boolean) => {
    if (checked) return flush ? "bg-accent-soft" : "border-accent bg-accent-soft";
    return flush ? "hover:bg-raised" : "border-subtle bg-surface hover:border-control";
  };
  return (
    <fieldset disabled={readOnly} className="min-w-0 disabled:opacity-50">
      <legend className={props.hiddenLegend ? "sr-only" : "mb-space-8 font-semibold text-small"}>
        {props.legend}
      </legend>
      <div
        className={
          flush
            ? "flex flex-col overflow-hidden rounded-lg border border-subtle bg-surface"
            : "flex flex-col gap-space-8"
        }
      >
        {options.map((option) => (
          <label
            key={option.value}
            className={`flex cursor-pointer gap-space-12 px-space-14 py-space-12 transition-colors duration-(--duration-fast) ease-out has-disabled:cursor-not-allowed ${card} ${colors(option.value === value)}`}
          >
            <span className="flex h-lh items-center">
              <input
                type="radio"
                className="mivo-radio"
                name={props.name}
                value={option.value}
                checked={option.value === value}
                onChange={() => {
                  // The props are passed whole because they also carry the tracking fields. A
                  // click on the option already checked fires no change, so it is not counted
                  // again.
                  trackChoice(props, option.value);
                  props.onChange(option.value);
                }}
              />
            </span>
            <span className="flex min-w-0 flex-1 flex-col gap-space-2">
              <span className="flex flex-wrap items-baseline justify-between gap-x-space-12">
                <span className="wrap-anywhere min-w-0 font-semibold">{option.title}</span>
                {option.meta && <span className="text-caption text-secondary">{option.meta}</span>}
              </span>
              {option.description && (
                <span className="wrap-anywhere text-secondary text-small">{option.description}</span>
              )}
            </span>
          </label>
        ))}
      </div>
    </fieldset>
  );
}

interface CheckboxProps {
  readonly checked: boolean;
  readonly onChange: (checked: boolean) => void;
  readonly children: ReactNode;
  readonly disabled?: boolean;
  /** The message key under which changes are counted. */
  readonly track?: MessageKey;
  /**
   * Reaches the input itself, while className goes to the label around it.
   */
  readonly ref?: Ref<HTMLInputElement>;
  readonly className?: string;
}

export function Checkbox({
  checked,
  onChange,
  children,
  disabled,
  track,
  ref,
  className = "",
}: CheckboxProps) {
  // Combined with the disabled prop below: either one is enough to block the box, and
  // disabled={false} does not override read-only.
  const readOnly = useReadOnly();
  return (
    <label
      className={`mivo-touch flex cursor-pointer gap-space-8 text-small has-disabled:cursor-not-allowed has-disabled:text-secondary ${className}`}
    >
      <span className="flex h-lh items-center">
        <input
          ref={ref}
          type="checkbox"
          className="mivo-checkbox"
          checked={checked}
          disabled={disabled || readOnly}
          onChange={({ target }) => {
            if (track) trackUsage("action", track);
            // Hands over the state the person asked for. If the owner keeps the old value, React
            // puts the box back.
            onChange(target.checked);
          }}
        />
      </span>
      <span className="min-w-0">{children}</span>
    </label>
  );
}

interface RadioProps {
  readonly name: string;
  readonly value: string;
  readonly checked: boolean;
  /**
   * Takes no value, since it runs only when this radio becomes the chosen one; the owner knows
   * which one it rendered.
   */
  readonly onChange: () => void;
  readonly children: ReactNode;
  /** The message key under which choices are counted. */
  readonly track?: MessageKey;
  readonly className?: string;
  /**
   * Replaces the default mivo-radio class and is not added to it.
   */
  readonly inputClassName?: string;
}

export function Radio({
  name,
  value,
  checked,
  onChange,
  children,
  track,
  className = "",
  inputClassName = "mivo-radio",
}: RadioProps) {
  return (
    <label className={`mivo-touch flex cursor-pointer items-center gap-space-8 ${className}`}>
      <input
        type="radio"
        name={name}
        value={value}
        checked={checked}
        className={inputClassName}
        onChange={() => {
          if (track) trackUsage("action", track);
          onChange();
        }}
      />
      {children}
    </label>
  );
}

/** The looks of a box that is one of several to choose from. */
export const optionClass = (selected: boolean): string =>
  `min-h-control rounded-md border px-space-14 text-small ${selected ? "border-accent bg-accent-soft font-semibold" : "border-control bg-surface font-normal"}`;
