import { type AriaRole, Fragment, type ReactNode, useId } from "react";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { Avatar } from "./avatar";
import { BaseButton } from "./button";
import { Icon } from "./icon";
import type { IconName } from "./icons";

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

export const MENU_NOTE_CLASSES = "px-space-10 py-space-6 text-caption text-secondary";

export function MenuNote({ id, role, children }: MenuNoteProps) {
  return (
    <p id={id} role={role} className={MENU_NOTE_CLASSES}>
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
