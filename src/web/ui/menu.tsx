import {
  type AriaRole,
  Fragment,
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
import { trackUsage } from "../report/usage";
import { Avatar } from "./avatar";
import { BaseButton } from "./button";
import { Icon } from "./icon";
import type { IconName } from "./icons";
import { type MenuPlacement, MenuPopup, moveFocus, type Point } from "./menu-popup";

export interface MenuEntry {
  readonly label: string;
  /** Tells the entry from others of the same label. */
  readonly id?: string;
  /** The message key under which a choice is counted. */
  readonly track: MessageKey;
  readonly onSelect: () => void;
  /** Given, it makes the entry one of several of which one is chosen. */
  readonly checked?: boolean;
  /** Can be reached, but does nothing. */
  readonly disabled?: boolean;
  /** Stays usable while the page shows its read-only copy. */
  readonly availableReadOnly?: boolean;
  /** Draws the entry muted; said behind the label where the page is read aloud. */
  readonly mutedDescription?: string;
  /** A line below the entry. */
  readonly note?: string;
  readonly separatorAfter?: boolean;
  readonly icon?: IconName;
  /** A letter in an avatar before the label. */
  readonly initial?: string;
  /** A second line inside the entry. */
  readonly detail?: string;
  readonly badge?: string;
  readonly badgeTone?: "accent" | "neutral";
  readonly tone?: "danger";
  /** One line of small height. */
  readonly compact?: boolean;
}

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
  readonly menuLabel?: string;
  readonly caption?: string;
  readonly footnote?: string;
  readonly busy?: boolean;
  readonly disabled?: boolean;
  /** Given, the owner decides whether the menu is open, and hears of every wish to change it. */
  readonly open?: boolean;
  readonly onOpenChange?: (open: boolean) => void;
  readonly initialOpen?: boolean;
  /** A trigger of the owner's, who then also opens the menu and places it with `popoverClassName`. */
  readonly trigger?: ReactNode;
  readonly popoverClassName?: string;
  /** An area whose menu opens with the secondary mouse button or the keyboard, in place of a trigger. */
  readonly contextContent?: ReactNode;
  readonly contextDescription?: string;
  /** The owner's own content in place of the items. */
  readonly children?: ReactNode;
  readonly id?: string;
}

const POPUP_CLASSES =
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
    if (isContextMenu && (event.key === "ContextMenu" || (event.shiftKey && event.key === "F10"))) {
      const area = opener()?.getBoundingClientRect();
      if (area) openAt(event, { left: area.left, top: area.bottom });
    }
    if (!open) return;
    // The menu has to be gone, and focus back, before the browser or a dialog moves focus on from there.
    if (event.key === "Tab") flushSync(() => setOpen(false));
    else if (event.key === "Escape") {
      event.preventDefault();
      setOpen(false);
    } else if (moveFocus(popup.current, event.key)) event.preventDefault();
  };

  const { variant, above = false, caption, footnote } = props;
  const placement = useMemo<MenuPlacement>(
    () => ({ above, align: variant === "quiet" || (!above && variant !== "pill") ? "right" : "left" }),
    [above, variant],
  );
  const width = openedAt ? "w-max min-w-aside" : variant === "quiet" ? "w-popover" : "w-aside";
  const content = open && (
    <MenuPopup
      popup={popup}
      container={container}
      opener={opener}
      place={trigger ? null : (openedAt ?? placement)}
      onClose={() => setOpen(false)}
      id={props.id}
      label={props.menuLabel ?? caption ?? label}
      className={props.popoverClassName ?? `${POPUP_CLASSES} ${width}`}
    >
      {caption && (
        <p aria-hidden="true" className={NOTE_CLASSES}>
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
      {trigger ? content : layer && createPortal(content, layer)}
    </div>
  );
}

interface MenuItemsProps {
  readonly items: readonly MenuEntry[];
  /** Names the choice where one of the items is chosen. */
  readonly caption?: string;
  readonly onSelected: () => void;
}

export function MenuItems({ items, caption, onSelected }: MenuItemsProps) {
  const notes = useId();
  const isChoice = items.some(({ checked }) => checked !== undefined);
  return (
    <div {...(isChoice && { role: "group", "aria-label": caption })}>
      {items.map((item, index) => {
        const noteId = item.note && `${notes}-${index}`;
        return (
          <Fragment key={item.id ?? item.label}>
            <MenuItem item={item} noteId={noteId} tabIndex={-1} onSelected={onSelected} />
            {item.note && <MenuNote id={noteId}>{item.note}</MenuNote>}
            {item.separatorAfter && <MenuSeparator />}
          </Fragment>
        );
      })}
    </div>
  );
}

const NOTE_CLASSES = "px-space-10 py-space-6 text-caption text-secondary";

export function MenuNote({ id, role, children }: MenuNoteProps) {
  return (
    <p id={id} role={role} className={NOTE_CLASSES}>
      {children}
    </p>
  );
}

interface MenuNoteProps {
  readonly id?: string;
  readonly role?: AriaRole;
  readonly children: ReactNode;
}

export function MenuSeparator() {
  return <hr className="-mx-space-4 my-space-4 border-subtle border-t" />;
}

interface MenuItemProps {
  readonly item: MenuEntry;
  readonly noteId?: string;
  /** -1 where the arrow keys of a menu lead to the item. */
  readonly tabIndex?: number;
  readonly onSelected?: () => void;
}

export function MenuItem({ item, noteId, tabIndex, onSelected }: MenuItemProps) {
  const { label, checked, disabled = false, detail, icon, initial, compact = false, mutedDescription } = item;
  const color =
    item.tone === "danger"
      ? "text-danger"
      : mutedDescription === undefined
        ? "text-primary"
        : "text-secondary";
  const box = compact
    ? "h-control-sm items-center px-space-8"
    : `min-h-control px-space-10 py-space-6 pointer-coarse:min-h-control-lg ${detail ? "items-start" : "items-center"} ${checked ? "bg-raised" : ""}`;
  return (
    <BaseButton
      role={checked === undefined ? "menuitem" : "menuitemradio"}
      checked={checked}
      ariaDisabled={disabled}
      availableReadOnly={item.availableReadOnly}
      tabIndex={tabIndex}
      label={mutedDescription && `${label}, ${mutedDescription}`}
      describedBy={noteId}
      track={disabled ? null : item.track}
      onClick={() => {
        if (disabled) return;
        item.onSelect();
        onSelected?.();
      }}
      className={`flex w-full gap-space-10 rounded-sm text-left text-small focus:bg-raised enabled:hover:bg-raised disabled:text-disabled aria-disabled:text-disabled ${color} ${box}`}
    >
      {checked !== undefined && (
        <span className="flex h-lh w-mark-sm shrink-0 items-center">{checked && <Icon name="check" />}</span>
      )}
      {icon && (
        <span className="flex h-lh shrink-0 items-center">
          <Icon name={icon} size={compact ? 16 : 15} />
        </span>
      )}
      {initial && <Avatar initial={initial} />}
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-space-8">
          <span
            className={`min-w-0 ${compact ? "flex-1 truncate" : "wrap-anywhere"} ${detail ? "font-semibold" : ""}`}
          >
            {label}
          </span>
          {item.badge && (
            <span
              className={`inline-flex h-badge shrink-0 items-center rounded-full px-space-8 font-semibold text-caption ${item.badgeTone === "neutral" ? "bg-raised text-secondary" : "bg-accent-soft text-accent-text"}`}
            >
              {item.badge}
            </span>
          )}
        </span>
        {detail && <span className="wrap-anywhere block text-caption text-secondary">{detail}</span>}
      </span>
    </BaseButton>
  );
}

interface MenuOptionProps {
  readonly track: MessageKey;
  readonly label: string;
  readonly onChoose: () => void;
  readonly checked?: boolean;
  readonly disabled?: boolean;
  readonly mutedDescription?: string;
  readonly tag?: string;
  readonly tagTone?: MenuEntry["badgeTone"];
  readonly icon?: IconName;
}

/** A compact item for lists outside a menu. */
export function MenuOption({ onChoose, tag, tagTone, ...item }: MenuOptionProps) {
  return <MenuItem item={{ ...item, compact: true, onSelect: onChoose, badge: tag, badgeTone: tagTone }} />;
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
          {!iconOnly && (
            <>
              <span
                data-menu-label
                data-mode-fold-part="label"
                className={`truncate ${icon ? "ml-space-6" : ""}`}
              >
                {label}
              </span>
              <span data-mode-fold-part="chevron" className="flex shrink-0">
                {chevron}
              </span>
            </>
          )}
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
