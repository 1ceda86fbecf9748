import type { ReactNode } from "react";
import { Icon } from "./icon";
import type { IconName } from "./icons";
import { TriggerChevron } from "./menu";
import { useReadOnly } from "./read-only";
import { type ChoiceTracking, trackChoice } from "./track-choice";

const LOOKS = {
  field: "h-control border-control bg-surface pr-space-32 pl-space-12 text-small pointer-coarse:h-control-lg",
  /** As high as the text fields of a form. */
  form: "h-control-lg border-control bg-surface pr-space-32 pl-space-14 text-body pointer-coarse:text-field-touch",
  /** Among the controls of settings rows. */
  raised:
    "h-control border-transparent bg-raised pr-space-32 pl-space-12 text-small enabled:hover:border-strong pointer-coarse:h-control-lg",
  /** At the edge of a screen that is about something else: no wider than what is chosen. */
  quiet:
    "field-sizing-content h-control-sm border-transparent bg-transparent pr-space-28 pl-space-8 text-caption text-secondary enabled:hover:border-strong enabled:hover:text-primary pointer-coarse:h-control-lg",
} as const;

interface SelectProps extends ChoiceTracking {
  readonly value: string;
  readonly onChange: (value: string) => void;
  /** The options. */
  readonly children: ReactNode;
  readonly id?: string;
  /** The name where no label element points at the list. */
  readonly label?: string;
  readonly describedBy?: string;
  readonly invalid?: boolean;
  readonly disabled?: boolean;
  /** Stays usable while the page shows its read-only copy. */
  readonly availableReadOnly?: boolean;
  readonly look?: keyof typeof LOOKS;
  /** What is chosen leaves something out that the person would see otherwise. */
  readonly filters?: boolean;
  /** Stands before the chosen option; only a quiet list leaves room for it. */
  readonly icon?: IconName;
  /** For the box around the list, which is as wide as its longest option unless this says otherwise. */
  readonly className?: string;
}

/** A list of options, which a browser that cannot draw it like a menu shows in its own way. */
export function Select(props: SelectProps) {
  const { look = "field", icon, invalid = false, filters = false, className = "" } = props;
  const readOnly = useReadOnly();
  return (
    <span className={`relative inline-flex min-w-0 max-w-full items-center ${className}`}>
      {icon && <Icon name={icon} size={14} className="pointer-events-none absolute left-space-8" />}
      <select
        id={props.id}
        value={props.value}
        disabled={props.disabled || (readOnly && !props.availableReadOnly)}
        aria-label={props.label}
        aria-describedby={props.describedBy}
        aria-invalid={invalid || undefined}
        onChange={({ target: { value } }) => {
          trackChoice(props, value);
          props.onChange(value);
        }}
        className={`w-full min-w-0 mivo-select cursor-pointer rounded-md border text-primary transition-colors duration-(--duration-fast) ease-out disabled:cursor-not-allowed disabled:opacity-50 ${LOOKS[look]} ${icon ? "pl-space-28" : ""} ${filters ? "border-accent! bg-accent-soft! font-semibold" : ""} ${invalid ? "border-danger!" : ""}`}
      >
        {props.children}
      </select>
      <span className="pointer-events-none absolute right-space-10 flex text-secondary">
        <TriggerChevron iconOnly />
      </span>
    </span>
  );
}
