import { type ReactNode, useId, useState } from "react";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { trackUsage } from "../telemetry/usage";
import type { IconName } from "./icons";
import { pressedKey } from "./keys";
import { useReadOnly } from "./read-only";
import { SettingsRow } from "./settings-row";

interface SwitchProps {
  readonly label: string;
  readonly checked: boolean;
  readonly onChange: (checked: boolean) => void;
  /** The message key under which changes are counted; null counts none. */
  readonly track: MessageKey | null;
  readonly description?: ReactNode;
  /** Sets the description in the smallest size. */
  readonly descriptionCaption?: boolean;
  readonly disabled?: boolean;
  readonly busy?: boolean;
  /** Stays usable while the page shows its read-only copy. */
  readonly availableReadOnly?: boolean;
  /** Says why the switch is disabled, to who points at it or reaches it by the keyboard. */
  readonly disabledExplanation?: string;
  /** Makes the switch a row of a settings list; without it the switch has a card of its own. */
  readonly icon?: IconName;
  /** Only the switch itself, for a row that shows the label already. */
  readonly inline?: boolean;
}

export function Switch(props: SwitchProps) {
  const { label, description, descriptionCaption = false, icon, inline = false } = props;
  const id = useId();
  const readOnly = useReadOnly();
  const disabled = props.disabled || (readOnly && !props.availableReadOnly) || false;
  const [labelId, descriptionId, explanationId] = [`${id}-label`, `${id}-description`, `${id}-explanation`];
  const explanation = disabled ? props.disabledExplanation : undefined;

  const control = (
    <input
      id={id}
      type="checkbox"
      role="switch"
      className="mivo-switch"
      checked={props.checked}
      aria-checked={props.checked}
      disabled={disabled}
      // A disabled control would lose the focus.
      aria-disabled={props.busy || undefined}
      aria-busy={props.busy || undefined}
      aria-labelledby={labelId}
      aria-describedby={explanation ? explanationId : description ? descriptionId : undefined}
      onChange={({ target: { checked } }) => {
        if (props.busy) return;
        if (props.track) trackUsage("setting", props.track, checked ? "on" : "off");
        props.onChange(checked);
      }}
    />
  );
  const explained = explanation ? (
    <Explained labelId={labelId} id={explanationId} text={explanation}>
      {control}
    </Explained>
  ) : (
    control
  );
  const name = (
    <label id={labelId} htmlFor={id} className={disabled ? "" : "cursor-pointer"}>
      {label}
    </label>
  );
  if (inline)
    return (
      <span className="inline-flex items-center">
        <span className="sr-only">{name}</span>
        {explained}
      </span>
    );

  const detail = description && (
    <div id={descriptionId} className={descriptionCaption ? "text-caption" : "text-small"}>
      {description}
    </div>
  );
  if (icon)
    return (
      <SettingsRow icon={icon} label={name} detail={detail} inlineTrailing>
        {explained}
      </SettingsRow>
    );
  return (
    <div className="flex min-h-row items-center gap-space-16 rounded-lg border border-subtle bg-surface px-space-14 py-space-10">
      <div className="wrap-anywhere flex min-w-0 flex-1 flex-col gap-space-2 text-body">
        {name}
        {detail && <div className="text-secondary">{detail}</div>}
      </div>
      {explained}
    </div>
  );
}

interface ExplainedProps {
  readonly labelId: string;
  readonly id: string;
  readonly text: string;
  readonly children: ReactNode;
}

/** A disabled control takes neither focus nor pointer, so the box around it does and shows the reason. */
function Explained({ labelId, id, text, children }: ExplainedProps) {
  const [pointed, setPointed] = useState(false);
  const [focused, setFocused] = useState(false);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a field set is for forms.
    <div
      role="group"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard reaches the explanation here.
      tabIndex={0}
      aria-labelledby={labelId}
      aria-describedby={id}
      onPointerEnter={() => setPointed(true)}
      onPointerLeave={() => setPointed(false)}
      onFocus={() => setFocused(true)}
      onBlur={() => setFocused(false)}
      onKeyDown={(event) => {
        if (pressedKey(event) !== "Escape" || !(pointed || focused)) return;
        // The first Escape belongs to the tooltip, the next to what is around it.
        event.preventDefault();
        event.stopPropagation();
        setPointed(false);
        setFocused(false);
      }}
      className="relative flex rounded-full"
    >
      {children}
      <span
        id={id}
        role="tooltip"
        hidden={!(pointed || focused)}
        className="absolute right-0 bottom-full z-(--z-menu) mb-space-8 w-max max-w-aside rounded-md border border-strong bg-overlay px-space-10 py-space-6 text-caption text-primary shadow-overlay"
      >
        {text}
      </span>
    </div>
  );
}
