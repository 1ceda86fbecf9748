import {
  type AriaRole,
  type DragEventHandler,
  type KeyboardEventHandler,
  type MouseEvent,
  type MouseEventHandler,
  type ReactNode,
  type Ref,
  useId,
} from "react";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { trackUsage } from "../telemetry/usage";
import { Icon } from "./icon";
import type { IconName } from "./icons";
import { useReadOnly } from "./read-only";

interface ButtonCore {
  /** The message key under which presses are counted; null counts none. */
  readonly track: MessageKey | null;
  readonly children?: ReactNode;
  readonly onClick?: (event: MouseEvent<HTMLButtonElement>) => void;
  readonly disabled?: boolean;
  /** Stays usable while the page shows its read-only copy. */
  readonly availableReadOnly?: boolean;
  readonly label?: string;
  readonly expanded?: boolean;
  readonly controls?: string;
  readonly ref?: Ref<HTMLButtonElement>;
}

interface BaseButtonProps extends ButtonCore {
  readonly className: string;
  readonly role?: AriaRole;
  readonly id?: string;
  readonly tabIndex?: number;
  readonly title?: string;
  readonly labelledBy?: string;
  readonly describedBy?: string;
  readonly ariaDisabled?: boolean;
  readonly busy?: boolean;
  readonly haspopup?: "menu" | "dialog" | "listbox" | "tree" | "grid";
  readonly keyShortcuts?: string;
  /** For a second way by pointer to what the keyboard does elsewhere. */
  readonly ariaHidden?: boolean;
  readonly selected?: boolean;
  readonly pressed?: boolean;
  readonly checked?: boolean;
  readonly onDragOver?: DragEventHandler<HTMLButtonElement>;
  readonly onDrop?: DragEventHandler<HTMLButtonElement>;
  readonly onMouseDown?: MouseEventHandler<HTMLButtonElement>;
  readonly onKeyDown?: KeyboardEventHandler<HTMLButtonElement>;
}

/**
 * The button under every custom control. What it does usually changes something, so it is disabled in the page's
 * read-only copy; a tab only shows something else.
 */
export function BaseButton(props: BaseButtonProps) {
  const { track, onClick, role, disabled = false, availableReadOnly = role === "tab" } = props;
  const readOnly = useReadOnly();
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: each role gets only the states that its control sets.
    <button
      type="button"
      className={`cursor-pointer disabled:cursor-not-allowed aria-disabled:cursor-not-allowed ${props.className}`}
      disabled={disabled || (readOnly && !availableReadOnly)}
      onClick={(event) => {
        if (track) trackUsage("action", track);
        onClick?.(event);
      }}
      role={role}
      id={props.id}
      tabIndex={props.tabIndex}
      title={props.title}
      ref={props.ref}
      aria-label={props.label}
      aria-labelledby={props.labelledBy}
      aria-describedby={props.describedBy}
      aria-disabled={props.ariaDisabled}
      aria-busy={props.busy}
      aria-expanded={props.expanded}
      aria-controls={props.controls}
      aria-haspopup={props.haspopup}
      aria-keyshortcuts={props.keyShortcuts}
      aria-hidden={props.ariaHidden}
      aria-selected={props.selected}
      aria-pressed={props.pressed}
      aria-checked={props.checked}
      onDragOver={props.onDragOver}
      onDrop={props.onDrop}
      onMouseDown={props.onMouseDown}
      onKeyDown={props.onKeyDown}
    >
      {props.children}
    </button>
  );
}

const BUTTON_BASE_CLASSES =
  "mivo-touch inline-flex shrink-0 items-center justify-center gap-space-6 whitespace-nowrap rounded-md border leading-none transition-colors duration-(--duration-fast) ease-out disabled:border-transparent disabled:bg-disabled-fill disabled:text-disabled";

const BUTTON_VARIANT_CLASSES = {
  primary: "border-transparent bg-accent text-on-accent enabled:hover:bg-accent-hover",
  secondary: "border-strong text-primary enabled:hover:bg-raised",
  ghost: "border-transparent text-secondary enabled:hover:bg-raised enabled:hover:text-primary",
  floating: "border-strong bg-overlay text-primary enabled:shadow-overlay enabled:hover:bg-raised",
  danger: "border-transparent bg-danger text-canvas enabled:hover:opacity-90",
} as const;

/** The longest labels of some languages need a second line on a phone. */
const WRAPPING_CLASSES = "phone:max-w-full phone:whitespace-normal phone:py-space-6";

const SIZE_CLASSES = {
  sm: "min-h-control-sm px-space-12 font-normal text-small",
  md: "min-h-control px-space-16 font-semibold text-small",
  lg: "min-h-control-lg px-space-20 font-semibold text-body",
} as const;

/** Makes a link look like a button. */
export const BUTTON_LINK_CLASSES = `${BUTTON_BASE_CLASSES} border-strong text-primary hover:bg-raised ${SIZE_CLASSES.md} ${WRAPPING_CLASSES}`;

/** Makes a `BaseButton` look like a link in running text. */
export const LINK_BUTTON_CLASSES =
  "font-semibold text-accent-text text-small underline underline-offset-2 disabled:text-disabled";

interface LabelledButtonProps extends ButtonCore {
  readonly variant: keyof typeof BUTTON_VARIANT_CLASSES;
  readonly track: MessageKey;
  readonly size?: keyof typeof SIZE_CLASSES;
  readonly busy?: boolean;
  /** Stands beside the spinner in place of the content. The button keeps the width of the wider of the two. */
  readonly busyLabel?: string;
  /** While busy the button keeps the focus it has, and presses do nothing. */
  readonly keepFocusWhileBusy?: boolean;
  readonly haspopup?: "dialog";
  readonly trailingIcon?: IconName;
  readonly labelledBy?: string;
  readonly describedBy?: string;
  readonly title?: string;
  readonly id?: string;
  readonly className?: string;
}

interface SquareButtonProps extends ButtonCore {
  readonly variant: "icon";
  readonly track: MessageKey;
  readonly label: string;
  /** The button sits inside a text field. */
  readonly inField?: boolean;
}

export function Button(props: LabelledButtonProps | SquareButtonProps) {
  return props.variant === "icon" ? <SquareButton {...props} /> : <LabelledButton {...props} />;
}

function SquareButton({ variant: _, inField = false, ...core }: SquareButtonProps) {
  const look = inField
    ? "size-control border-transparent text-secondary enabled:hover:bg-raised"
    : "size-control-sm border-strong enabled:hover:bg-raised";
  return (
    <BaseButton
      {...core}
      title={inField ? core.label : undefined}
      className={`${BUTTON_BASE_CLASSES} ${look}`}
    />
  );
}

function LabelledButton({
  variant,
  size = "md",
  busy = false,
  busyLabel,
  keepFocusWhileBusy = false,
  trailingIcon,
  className = "",
  children,
  ...core
}: LabelledButtonProps) {
  const holding = busy && keepFocusWhileBusy;
  const spinner = busy && <Icon name="loader" size={14} className="animate-spin" />;
  const trailing = trailingIcon && !busy && <Icon name={trailingIcon} />;
  return (
    <BaseButton
      {...core}
      className={`${BUTTON_BASE_CLASSES} ${BUTTON_VARIANT_CLASSES[variant]} ${SIZE_CLASSES[size]} ${WRAPPING_CLASSES} ${className}`}
      busy={busy}
      disabled={core.disabled || (busy && !holding)}
      {...(holding && { ariaDisabled: true, track: null, onClick: undefined })}
    >
      {busyLabel === undefined ? (
        <>
          {spinner}
          {children}
          {trailing}
        </>
      ) : (
        <span className="grid">
          <ContentLayer shown={!busy}>
            {children}
            {trailingIcon && <Icon name={trailingIcon} />}
          </ContentLayer>
          <ContentLayer shown={busy}>
            <Icon name="loader" size={14} className={busy ? "animate-spin" : ""} />
            {busyLabel}
          </ContentLayer>
        </span>
      )}
    </BaseButton>
  );
}

/** One of the contents that lie in the same place, so that the button is as wide as the widest. */
export function ContentLayer({ shown, children }: { readonly shown: boolean; readonly children: ReactNode }) {
  return (
    <span
      aria-hidden={!shown}
      className={`col-start-1 row-start-1 inline-flex items-center justify-center gap-space-6 ${shown ? "" : "invisible"}`}
    >
      {children}
    </span>
  );
}

interface IconButtonProps {
  readonly icon: IconName;
  /** Accessible name and tooltip. */
  readonly label: string;
  readonly track: MessageKey;
  readonly onClick?: (event: MouseEvent<HTMLButtonElement>) => void;
  readonly disabled?: boolean;
  readonly busy?: boolean;
  /** Says why the button asks for attention, which it then does with a dot. */
  readonly attention?: string;
  /** What lies behind the button, for the ring that keeps the dot clear of the icon. */
  readonly attentionSurface?: "canvas";
  readonly className?: string;
  readonly availableReadOnly?: boolean;
  readonly ref?: Ref<HTMLButtonElement>;
}

export function IconButton({
  icon,
  attention,
  attentionSurface,
  className = "",
  disabled = false,
  busy = false,
  ...core
}: IconButtonProps) {
  const attentionId = useId();
  return (
    <BaseButton
      {...core}
      title={core.label}
      busy={busy}
      disabled={disabled || busy}
      describedBy={attention && attentionId}
      className={`mivo-touch inline-flex size-control-sm shrink-0 items-center justify-center rounded-md text-secondary transition-colors duration-(--duration-fast) ease-out enabled:hover:bg-raised enabled:hover:text-primary disabled:bg-disabled-fill disabled:text-disabled ${attention ? "relative" : ""} ${className}`}
    >
      <Icon name={icon} />
      {attention && (
        <>
          <span
            aria-hidden="true"
            className={`absolute top-space-2 right-space-2 size-dot rounded-full bg-accent-indicator ring-(length:--spacing-space-2) ${attentionSurface === "canvas" ? "ring-canvas" : "ring-sidebar"}`}
          />
          <span id={attentionId} hidden>
            {attention}
          </span>
        </>
      )}
    </BaseButton>
  );
}
