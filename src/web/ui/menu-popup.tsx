import {
  type PointerEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
} from "react";

export interface Point {
  readonly left: number;
  readonly top: number;
}

const ITEMS = ':is([role="menuitem"], [role="menuitemradio"]):not(:disabled)';
const itemsIn = (popup: Element | null) => [...(popup?.querySelectorAll<HTMLElement>(ITEMS) ?? [])];

/** Focus must not scroll the page: that would close the menu or undo the scrolling that just did. */
const focusInPlace = (element: HTMLElement | null | undefined) => element?.focus({ preventScroll: true });

/** Whether the key moves among the items of the menu; it goes round at both ends. */
export function moveFocus(menu: Element | null, key: string): boolean {
  const items = itemsIn(menu);
  const position = items.indexOf(document.activeElement as HTMLElement);
  const targets: Readonly<Record<string, HTMLElement | undefined>> = {
    Home: items[0],
    End: items.at(-1),
    ArrowDown: items[position + 1] ?? items[0],
    ArrowUp: items.at(Math.max(position, 0) - 1),
  };
  const target = targets[key];
  focusInPlace(target);
  if (target) scrollTo(menu, target);
  return target !== undefined;
}

/** Brings an item into sight, and moves nothing but the menu. */
function scrollTo(menu: Element | null, item: Element): void {
  if (!menu) return;
  const seen = menu.getBoundingClientRect();
  const { top, bottom } = item.getBoundingClientRect();
  if (top < seen.top + GAP) menu.scrollTop -= seen.top + GAP - top;
  else if (bottom > seen.bottom - GAP) menu.scrollTop += bottom - seen.bottom + GAP;
}

export interface MenuPlacement {
  readonly above: boolean | "container";
  /** Which of its edges the menu shares with what it opens beside. */
  readonly align: "left" | "right";
}

interface MenuPopupProps {
  readonly popup: RefObject<HTMLDivElement | null>;
  /** Holds the opener; a press in here does not close the menu. */
  readonly container: RefObject<HTMLDivElement | null>;
  /** What focus returns to, and what the menu stands beside. */
  readonly opener: () => HTMLElement | null;
  /** Where it was opened, or how it stands beside its opener; null leaves the place to its classes. */
  readonly place: Point | MenuPlacement | null;
  readonly onClose: () => void;
  readonly id?: string;
  readonly label: string;
  readonly className: string;
  readonly children: ReactNode;
}

/** The open menu: it takes focus as it comes and gives it back as it goes. */
export function MenuPopup({
  popup,
  container,
  place,
  id,
  label,
  className,
  children,
  ...given
}: MenuPopupProps) {
  const opener = useEffectEvent(given.opener);
  const close = useEffectEvent(given.onClose);

  useLayoutEffect(() => {
    const menu = popup.current;
    if (!menu || !place) return;
    const move = () => {
      const { left, top } = "left" in place ? place : besideOpener(menu, opener(), place);
      menu.style.left = `${Math.max(0, Math.min(left, window.innerWidth - menu.offsetWidth))}px`;
      menu.style.top = `${Math.max(0, Math.min(top, window.innerHeight - menu.offsetHeight))}px`;
    };
    menu.showPopover();
    move();
    const growth = new ResizeObserver(move);
    growth.observe(menu);
    return () => growth.disconnect();
  }, [popup, place]);

  useLayoutEffect(() => {
    const menu = popup.current;
    const items = itemsIn(menu);
    const first = items.find((item) => item.ariaChecked === "true") ?? items[0];
    focusInPlace(first ?? menu);
    if (first) scrollTo(menu, first);
    return () => {
      const { activeElement: active, body } = document;
      if (active === body || menu?.contains(active)) focusInPlace(opener());
    };
  }, [popup]);

  useEffect(() => {
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    const inside = (path: readonly EventTarget[]) =>
      [popup.current, container.current].some((element) => element && path.includes(element));
    document.addEventListener("pointerdown", (event) => inside(event.composedPath()) || close(), options);
    window.addEventListener("resize", () => close(), options);
    // A transcript that grows elsewhere scrolls too, but moves nothing away from the menu.
    const start = opener()?.getBoundingClientRect();
    const scrolled = () => {
      const now = opener()?.getBoundingClientRect();
      if (now?.top !== start?.top || now?.left !== start?.left) close();
    };
    window.addEventListener("scroll", scrolled, options);
    return () => listening.abort();
  }, [popup, container]);

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: nothing happens here, presses only go no further.
    <div
      ref={popup}
      role="menu"
      id={id}
      tabIndex={-1}
      popover={place ? "manual" : undefined}
      data-component="menu"
      aria-label={label}
      // A pointer that rests where the menu opens or scrolls chooses nothing.
      onPointerMove={focusItemUnder}
      // The key that opened a context menu may still ask for the system's own.
      onContextMenu={(event) => place && "left" in place && event.preventDefault()}
      // To React the menu is inside whatever holds its trigger, which may be something to press itself.
      onClick={(event) => event.stopPropagation()}
      className={className}
    >
      {children}
    </div>
  );
}

function focusItemUnder({ target }: PointerEvent) {
  const item = target instanceof Element ? target.closest<HTMLElement>(ITEMS) : null;
  if (item !== document.activeElement) focusInPlace(item);
}

/** How far a menu stays from what opened it, and its items from its edges. */
const GAP = 2;
/** A longer menu scrolls. */
const TALLEST = 480;
/** With less room than that beside its opener, a menu covers it. */
const ENOUGH = 200;

function besideOpener(menu: HTMLElement, opener: HTMLElement | null, { above, align }: MenuPlacement): Point {
  const anchor = above === "container" ? opener?.offsetParent : opener;
  if (!anchor) return { left: 0, top: 0 };
  const edges = anchor.getBoundingClientRect();
  const room = (above ? edges.top : window.innerHeight - edges.bottom) - 2 * GAP;
  menu.style.maxHeight = `${Math.min(room < ENOUGH ? window.innerHeight : room, TALLEST)}px`;
  return {
    left: align === "right" ? edges.right - menu.offsetWidth : edges.left,
    top: above ? edges.top - GAP - menu.offsetHeight : edges.bottom + GAP,
  };
}
