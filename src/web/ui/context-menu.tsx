/*
 * Gives a list a single context menu, opened by right click or by keyboard, and drawn in a portal
 * on the document body. Both handlers find the row around the event's target, ask the caller for
 * that row's content and store it with a position; the stored value is what renders the popup.
 * Closing clears it. The caller must attach both handlers around the rows and render the returned
 * menu.
 */
import { type KeyboardEvent, type MouseEvent, type ReactNode, useRef, useState } from "react";
import { createPortal, flushSync } from "react-dom";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { trackUsage } from "../telemetry/usage";
import { asksForMenu, pressedKey } from "./keys";
import { POPUP_CLASSES } from "./menu";
import { type MenuEntry, MenuItems } from "./menu-items";
import { MenuPopup, moveFocus, type Point } from "./menu-popup";

export interface ContextMenuContent {
  /** The message key under which the menu's opening is counted. */
  readonly track: MessageKey;
  readonly label: string;
  /**
   * With an empty list no menu opens, and the event is left to the browser.
   */
  readonly items: readonly MenuEntry[];
}

interface ContextMenu {
  readonly onContextMenu: (event: MouseEvent) => void;
  readonly onKeyDown: (event: KeyboardEvent) => void;
  readonly menu: ReactNode;
}

interface OpenMenu extends ContextMenuContent {
  /**
   * Kept so that focus has a place to return to when the menu closes.
   */
  readonly row: HTMLElement;
  readonly at: Point;
}

/** One menu for a whole list, whose rows carry `data-menu-row`; null for a row that has none. */
export function useContextMenu(contentOf: (row: HTMLElement) => ContextMenuContent | null): ContextMenu {
  const [open, setOpen] = useState<OpenMenu | null>(null);
  const popup = useRef<HTMLDivElement>(null);
  const container = useRef<HTMLDivElement>(null);
  const close = () => setOpen(null);

  // Returns whether a menu opened, so that the callers suppress the browser's own menu only in
  // that case.
  function openFor({ target }: MouseEvent | KeyboardEvent, place: (row: HTMLElement) => Point): boolean {
    const row = target instanceof Element ? target.closest<HTMLElement>("[data-menu-row]") : null;
    const content = row && contentOf(row);
    if (!row || !content || content.items.length === 0) return false;
    trackUsage("action", content.track);
    // The content is a snapshot from the moment of opening. Opening on another row replaces it, so
    // two menus never show at once.
    setOpen({ ...content, row, at: place(row) });
    return true;
  }
  // Prefers the first link or button inside the row and falls back to the row itself.
  const focusTarget = (row: HTMLElement) => row.querySelector<HTMLElement>("a, button") ?? row;

  return {
    onContextMenu(event) {
      const { clientX: left, clientY: top } = event;
      // The defaultPrevented check comes first because openFor already counts and opens; an event
      // handled deeper inside must do neither.
      if (!event.defaultPrevented && openFor(event, () => ({ left, top }))) event.preventDefault();
    },
    onKeyDown(event) {
      if (!asksForMenu(event)) return;
      // A key press has no pointer position, so the menu goes to the row's lower left corner: a
      // row at left 40 with its bottom at 132 gives left 40, top 132.
      const below = (row: HTMLElement) => {
        const { left, bottom: top } = row.getBoundingClientRect();
        return { left, top };
      };
      if (!event.defaultPrevented && openFor(event, below)) event.preventDefault();
    },
    menu:
      open &&
      createPortal(
        // biome-ignore lint/a11y/noStaticElementInteractions: the keys come from the items inside.
        <div
          ref={container}
          className="contents"
          onKeyDown={(event) => {
            // React events bubble through a portal to the component that rendered it, so without
            // this the keys would also reach the list's handlers.
            event.stopPropagation();
            // The menu has to be gone, and focus back, before the browser moves focus on from there.
            if (event.key === "Tab") flushSync(close);
            else if (pressedKey(event) === "Escape") {
              event.preventDefault();
              close();
            } else if (moveFocus(popup.current, event.key)) event.preventDefault();
          }}
        >
          <MenuPopup
            popup={popup}
            container={container}
            opener={() => focusTarget(open.row)}
            place={open.at}
            onClose={close}
            label={open.label}
            className={`${POPUP_CLASSES} w-max min-w-aside`}
          >
            <MenuItems items={open.items} onSelected={close} />
          </MenuPopup>
        </div>,
        document.body,
      ),
  };
}
