import {
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { createPortal, flushSync } from "react-dom";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { trackUsage } from "../telemetry/usage";
import { BaseButton } from "./button";
import { Icon } from "./icon";
import type { IconName } from "./icons";
import { asksForMenu, pressedKey } from "./keys";
import { MENU_NOTE_CLASSES, type MenuEntry, MenuItems, MenuNote, MenuSeparator } from "./menu-items";
import { type MenuPlacement, MenuPopup, moveFocus, type Point } from "./menu-popup";

type TriggerVariant = "quiet" | "pill" | "primary" | "ghost";

interface DropdownMenuProps {
  readonly items?: readonly MenuEntry[];
  /** The message key under which each press of the trigger is counted. */
  readonly track: MessageKey;
  readonly label: string;
  readonly icon?: IconName;
  readonly variant?: TriggerVariant;
  /** Shows the label in the trigger; quiet, pill and primary triggers always do. */
  readonly textTrigger?: boolean;
  /** Leaves only the icon of a quiet trigger. */
  readonly iconOnly?: boolean;
  readonly triggerRadius?: string;
  /** "container": above the positioned element around the trigger, at its left edge. */
  readonly above?: boolean | "container";
  /** The menu begins where the trigger does, for one at the start of its line. */
  readonly align?: "left";
  readonly menuLabel?: string;
  readonly caption?: string;
  readonly footnote?: string;
  readonly busy?: boolean;
  readonly disabled?: boolean;
  /** Given, the owner decides whether the menu is open, and hears of every wish to change it. */
  readonly open?: boolean;
  readonly onOpenChange?: (open: boolean) => void;
  readonly initialOpen?: boolean;
  /** A trigger of the owner's, who then also opens the menu. */
  readonly trigger?: ReactNode;
  /** Places the menu of such a trigger inside the element around it. */
  readonly popoverClassName?: string;
  /** An area whose menu opens with the secondary mouse button or the keyboard, in place of a trigger. */
  readonly contextContent?: ReactNode;
  readonly contextDescription?: string;
  /** The owner's own content in place of the items. */
  readonly children?: ReactNode;
  readonly id?: string;
}

export const POPUP_CLASSES =
  "mivo-menu fixed inset-auto z-(--z-menu) max-h-dvh max-w-dvw overflow-y-auto overscroll-contain rounded-lg border border-strong bg-overlay p-space-4 text-primary shadow-overlay";

export function DropdownMenu(props: DropdownMenuProps) {
  const { items = [], label, track, trigger, contextContent, contextDescription, onOpenChange } = props;
  const [ownOpen, setOwnOpen] = useState(props.initialOpen ?? false);
  const open = props.open ?? ownOpen;
  const [openedAt, setOpenedAt] = useState<Point | null>(null);
  const container = useRef<HTMLDivElement>(null);
  const popup = useRef<HTMLDivElement>(null);
  const descriptionId = useId();
  const isContextMenu = contextContent !== undefined;
  const isInside = trigger !== undefined && props.popoverClassName !== undefined;

  // Everything outside an open dialog is out of reach, so the menu goes into the dialog it belongs to.
  const [layer, setLayer] = useState<Element | null>(null);
  useLayoutEffect(() => {
    setLayer(open ? (container.current?.closest("dialog") ?? document.body) : null);
  }, [open]);

  const setOpen = (next: boolean) => {
    setOwnOpen(next);
    onOpenChange?.(next);
  };
  const opener = () => container.current?.querySelector<HTMLElement>("[data-menu-area], button") ?? null;
  const openAt = (event: MouseEvent | KeyboardEvent, point: Point) => {
    // To React a dialog or menu that the area's content opened is still inside it.
    if (event.defaultPrevented || !opener()?.contains(event.target as Node)) return;
    event.preventDefault();
    trackUsage("action", track);
    setOpenedAt(point);
    setOpen(true);
  };

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.defaultPrevented) return;
    if (isContextMenu && asksForMenu(event)) {
      const area = opener()?.getBoundingClientRect();
      if (area) openAt(event, { left: area.left, top: area.bottom });
    }
    if (!open) return;
    // The menu has to be gone, and focus back, before the browser or a dialog moves focus on from there.
    if (event.key === "Tab") flushSync(() => setOpen(false));
    else if (pressedKey(event) === "Escape") {
      event.preventDefault();
      setOpen(false);
    } else if (moveFocus(popup.current, event.key)) event.preventDefault();
  };

  const { variant, above = false, caption, footnote } = props;
  const align = props.align ?? (variant === "quiet" || (!above && variant !== "pill") ? "right" : "left");
  const placement = useMemo<MenuPlacement>(() => ({ above, align }), [above, align]);
  const width = openedAt ? "w-max min-w-aside" : variant === "quiet" ? "w-popover" : "w-aside";
  const content = open && (
    <MenuPopup
      popup={popup}
      container={container}
      opener={opener}
      place={isInside ? null : (openedAt ?? placement)}
      onClose={() => setOpen(false)}
      id={props.id}
      label={props.menuLabel ?? caption ?? label}
      className={props.popoverClassName ?? `${POPUP_CLASSES} ${width}`}
    >
      {caption && (
        <p aria-hidden="true" className={MENU_NOTE_CLASSES}>
          {caption}
        </p>
      )}
      {props.children ?? <MenuItems items={items} caption={caption} onSelected={() => setOpen(false)} />}
      {footnote && (
        <>
          <MenuSeparator />
          <MenuNote>{footnote}</MenuNote>
        </>
      )}
    </MenuPopup>
  );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys come from the trigger and the items inside.
    <div ref={container} onKeyDown={onKeyDown} className={trigger ? "relative" : "contents"}>
      {isContextMenu ? (
        // biome-ignore lint/a11y/useSemanticElements: a field set is for forms.
        <div
          role="group"
          data-menu-area
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard opens its menu.
          tabIndex={0}
          aria-label={label}
          aria-describedby={contextDescription && descriptionId}
          onContextMenu={(event) => openAt(event, { left: event.clientX, top: event.clientY })}
        >
          {contextContent}
          {contextDescription && (
            <span id={descriptionId} hidden>
              {contextDescription}
            </span>
          )}
        </div>
      ) : (
        (trigger ?? <MenuTrigger {...props} items={items} open={open} onToggle={() => setOpen(!open)} />)
      )}
      {isInside ? content : layer && createPortal(content, layer)}
    </div>
  );
}

interface MenuTriggerProps extends DropdownMenuProps {
  readonly items: readonly MenuEntry[];
  readonly open: boolean;
  readonly onToggle: () => void;
}

function MenuTrigger({
  items,
  open,
  onToggle,
  variant,
  track,
  label,
  icon = variant === "quiet" ? undefined : "ellipsis",
  textTrigger = false,
  iconOnly = false,
  triggerRadius,
  busy = false,
  disabled = false,
}: MenuTriggerProps) {
  const labelShown =
    variant === "quiet" ? !iconOnly : textTrigger || variant === "pill" || variant === "primary";
  const loader = (
    <Icon name="loader" size={12} className={`animate-spin ${labelShown ? "ml-space-8" : ""}`} />
  );
  const chevron = busy ? loader : <TriggerChevron iconOnly={!labelShown} />;
  return (
    <BaseButton
      track={track}
      onClick={onToggle}
      label={label}
      title={iconOnly ? label : undefined}
      haspopup="menu"
      expanded={open}
      busy={busy}
      disabled={disabled || busy}
      availableReadOnly={items.some(({ availableReadOnly }) => availableReadOnly)}
      className={triggerClass(variant, labelShown, triggerRadius)}
    >
      {variant === "quiet" ? (
        <>
          {icon && <Icon name={icon} size={12} />}
          {/* Hidden and not left out, so that it can be measured whether there is room for it. */}
          <span
            data-menu-label
            data-mode-fold-part="label"
            className={`truncate ${icon ? "ml-space-6" : ""} ${iconOnly ? "hidden" : ""}`}
          >
            {label}
          </span>
          <span data-mode-fold-part="chevron" className={iconOnly ? "hidden" : "flex shrink-0"}>
            {chevron}
          </span>
        </>
      ) : (
        <>
          {labelShown && <span className="truncate">{label}</span>}
          {busy || labelShown || icon === "chevron-down" ? chevron : <Icon name={icon ?? "ellipsis"} />}
        </>
      )}
    </BaseButton>
  );
}

const TRIGGER_LOOKS = {
  quiet:
    "h-control-sm rounded-md border-transparent px-space-8 text-caption text-secondary enabled:hover:border-strong aria-expanded:border-strong disabled:text-disabled",
  pill: "h-control-sm rounded-full border-subtle px-space-12 text-caption text-primary enabled:hover:bg-raised disabled:text-disabled",
  primary:
    "h-control rounded-md border-transparent bg-accent px-space-16 font-semibold text-on-accent text-small enabled:hover:bg-accent-hover disabled:bg-disabled-fill disabled:text-disabled",
  ghost:
    "border-transparent text-secondary enabled:hover:bg-raised aria-expanded:bg-raised disabled:text-disabled",
  default:
    "border-strong text-primary enabled:hover:bg-raised aria-expanded:bg-raised disabled:text-disabled",
} as const;

/** The looks of a button that opens a menu. */
export function triggerClass(variant?: TriggerVariant, labelShown = false, radius = "rounded-md"): string {
  const look = TRIGGER_LOOKS[variant ?? "default"];
  const box =
    variant !== undefined && variant !== "ghost"
      ? ""
      : `${radius} ${labelShown ? "h-control-sm px-space-12 font-semibold text-small" : "size-control-sm shrink-0"}`;
  return `mivo-touch inline-flex min-w-0 items-center justify-center whitespace-nowrap border transition-colors duration-(--duration-fast) ease-out ${look} ${box}`;
}

/** Marks what opens a list; it never takes a press of its own. */
export function TriggerChevron({ iconOnly = false }: { readonly iconOnly?: boolean }) {
  return (
    <span
      data-trigger-chevron
      className={`pointer-events-none flex shrink-0 ${iconOnly ? "" : "ml-space-8"}`}
    >
      <Icon name="chevron-down" size={12} />
    </span>
  );
}
