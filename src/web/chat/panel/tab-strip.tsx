/*
 * Draws the tabs of a side panel in one scrollable row and turns clicks, keys and drags into the
 * callbacks of its props; the order and the selection stay with the owner. One ref to the row is
 * shared: the measuring hook reads its scroll position for the fade and the overflow report, and a
 * lookup finds a tab's button in it to scroll to or focus. Closing takes two steps: the neighbour
 * is noted first, and the focus moves there only when a list without the closed tab has been
 * rendered.
 */
import { type KeyboardEvent, useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { BaseButton } from "../../ui/button";
import { focusElement } from "../../ui/focus";
import { Icon } from "../../ui/icon";
import type { IconName } from "../../ui/icons";
import { scrollIntoViewNearest } from "../../ui/scroll";
import type { PanelTab, TabPlace } from "./tabs";

/**
 * A new kind of tab without an icon here is a type error, because the record must cover each kind.
 */
export const PANEL_TAB_ICONS = {
  view: "monitor",
  tasks: "sparkles",
  details: "info",
} as const satisfies Record<PanelTab["kind"], IconName>;

/** A tab with the words that name it. */
export interface NamedTab extends PanelTab {
  readonly title: string;
}

/**
 * Only these two measures are needed, so a plain object does as well as a DOMRect.
 */
type Sides = Pick<DOMRect, "left" | "width">;

/** On which side of the tab below the pointer a dragged one lands. */
export const tabDropPlacement = (pointerX: number, { left, width }: Sides): TabPlace =>
  pointerX < left + width / 2 ? "before" : "after";

/** Lets the strip fade out where it can be scrolled on; undefined where everything is in view. */
export function tabStripFade(towardStart: boolean, towardEnd: boolean): string | undefined {
  // Without a mask the whole strip is drawn as it is, so nothing has to be computed.
  if (!towardStart && !towardEnd) return undefined;
  // In the mask black keeps the strip and transparent hides it. Scrolled to its end, the strip
  // gets "transparent, black 24px, black": it fades in over the first 24 pixels and stays solid up
  // to the right edge.
  const start = towardStart ? "transparent, black 24px" : "black";
  const end = towardEnd ? "black calc(100% - 24px), transparent" : "black";
  return `linear-gradient(to right, ${start}, ${end})`;
}

interface SidePanelTabsProps {
  readonly tabs: readonly NamedTab[];
  readonly selected: string | null;
  readonly onSelect: (id: string) => void;
  readonly onClose: (id: string) => void;
  readonly onMove: (id: string, targetId: string, place: TabPlace) => void;
  /** Hears whether there are more tabs than the strip can show. */
  readonly onOverflow: (overflows: boolean) => void;
}

interface DragState {
  readonly id: string;
  readonly over?: { readonly id: string; readonly place: TabPlace };
}

/**
 * Finds the button, not the draggable box around it, since the button takes the focus. The id is
 * escaped because a quote or backslash in it would break the selector.
 */
const tabOf = (strip: HTMLElement | null, id: string) =>
  strip?.querySelector<HTMLElement>(`[data-tab="${CSS.escape(id)}"] [role=tab]`);

/** The tabs of a side panel, which the person closes and puts in order. */
export function SidePanelTabs(props: SidePanelTabsProps) {
  const { tabs, selected, onSelect, onClose, onMove, onOverflow } = props;
  const { text } = useI18n();
  const strip = useRef<HTMLDivElement>(null);
  const { fade, width } = useStripView(strip, tabs, onOverflow);
  const [drag, setDrag] = useState<DragState | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a strip of another width shows other tabs.
  useEffect(() => {
    // Runs again when the strip's width changes, as a narrower strip may push the selected tab out
    // of view.
    if (selected !== null) scrollIntoViewNearest(tabOf(strip.current, selected) ?? null);
  }, [selected, width]);

  /** Where the focus goes once the closed tab is gone; its owner may have kept it open. */
  const closing = useRef<{ readonly id: string; readonly next: string | undefined } | null>(null);
  // A layout effect runs once the new tabs are in the DOM, so the neighbour can be found. While
  // the closed tab is still listed the note is kept, so a close that is confirmed later still
  // moves the focus.
  useLayoutEffect(() => {
    const { id, next } = closing.current ?? {};
    if (id === undefined || tabs.some((tab) => tab.id === id)) return;
    closing.current = null;
    if (next !== undefined) focusElement(tabOf(strip.current, next));
  }, [tabs]);
  const close = (id: string) => {
    const position = tabs.findIndex((tab) => tab.id === id);
    // Noted now, since the later list no longer tells who stood beside the tab. Of a, b and c,
    // closing b notes c and closing c notes b; a single tab has no neighbour, and the focus is
    // then left alone.
    closing.current = { id, next: (tabs[position + 1] ?? tabs[position - 1])?.id };
    onClose(id);
  };

  const onKeyDown = (event: KeyboardEvent, index: number) => {
    if (event.key === "Delete") return close(tabs[index]?.id ?? "");
    // The arrows move the focus without selecting. Any other key has no step, so it falls through
    // to the browser.
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    // There is no way round the ends: ArrowLeft on the first tab looks up index -1, finds nothing,
    // and the key is not consumed.
    const neighbour = step && tabs[index + step];
    if (!neighbour) return;
    event.preventDefault();
    focusElement(tabOf(strip.current, neighbour.id));
  };
  return (
    <div
      ref={strip}
      role="tablist"
      aria-label={text("panel.tabs")}
      style={{ maskImage: fade }}
      className="flex min-w-0 flex-1 gap-space-2 overflow-x-auto [scrollbar-width:none]"
    >
      {tabs.map(({ id, kind, title }, index) => {
        const isSelected = id === selected;
        // No bar shows on the dragged tab itself, because dropping it there moves nothing.
        const bar = drag?.over?.id === id && drag.id !== id ? drag.over.place : null;
        return (
          // biome-ignore lint/a11y/noStaticElementInteractions: the menu of all tabs does without a pointer.
          <div
            key={id}
            data-tab={id}
            draggable
            onDragStart={({ dataTransfer }) => {
              dataTransfer.effectAllowed = "move";
              // Some browsers start a drag only when it carries data. The drop reads the id from
              // the drag state, not from this text.
              dataTransfer.setData("text/plain", id);
              setDrag({ id });
            }}
            onDragOver={(event) => {
              // Without a drag state the dragged thing did not start in this strip. The default is
              // then kept, so the tab does not offer itself as a place to drop.
              if (!drag) return;
              event.preventDefault();
              // A tab with left 100 and width 80 has its middle at 140: a pointer at 139 lands
              // before it, one at 140 after it.
              const place = tabDropPlacement(event.clientX, event.currentTarget.getBoundingClientRect());
              // The event keeps firing while the pointer rests, so the state is set only when the
              // tab or the side is another one.
              if (drag.over?.id !== id || drag.over.place !== place)
                setDrag({ ...drag, over: { id, place } });
            }}
            onDrop={(event) => {
              if (!drag) return;
              event.preventDefault();
              // The side is worked out anew from where the pointer is let go, so it does not
              // depend on the last drag-over having been rendered.
              onMove(
                drag.id,
                id,
                tabDropPlacement(event.clientX, event.currentTarget.getBoundingClientRect()),
              );
              setDrag(null);
            }}
            onDragEnd={() => setDrag(null)}
            className={`group relative flex items-center rounded-md transition-colors duration-(--duration-fast) ease-out ${isSelected ? "max-w-full shrink-0 bg-raised text-primary" : "min-w-space-52 text-secondary hover:bg-raised hover:text-primary"} ${bar ? "before:absolute before:inset-y-space-4 before:w-space-2 before:rounded-full before:bg-accent" : ""} ${bar === "before" ? "before:left-0" : "before:right-0"}`}
          >
            <BaseButton
              role="tab"
              track={null}
              selected={isSelected}
              tabIndex={isSelected ? 0 : -1}
              title={title}
              onClick={() => onSelect(id)}
              keyShortcuts="Delete"
              onKeyDown={(event) => onKeyDown(event, index)}
              className={`flex h-control-sm min-w-0 items-center gap-space-6 rounded-md pl-space-8 text-small focus-visible:-outline-offset-2 pointer-coarse:h-control-lg ${isSelected ? "pr-space-24" : "pr-space-8 pointer-coarse:pr-space-24"}`}
            >
              <Icon name={PANEL_TAB_ICONS[kind]} size={14} />
              <span className="max-w-tab truncate">{title}</span>
            </BaseButton>
            <BaseButton
              track="panel.tab.close"
              label={text("panel.tab.close", { title })}
              availableReadOnly
              // A list of tabs holds nothing else; the key closes them too.
              ariaHidden
              tabIndex={-1}
              onClick={() => close(id)}
              className={`absolute right-space-4 flex size-tab-close items-center justify-center rounded-sm bg-raised enabled:hover:bg-sidebar group-focus-within:opacity-100 group-hover:opacity-100 ${isSelected ? "" : "opacity-0 pointer-coarse:opacity-100"}`}
            >
              <Icon name="x" size={12} />
            </BaseButton>
          </div>
        );
      })}
    </div>
  );
}

interface StripView {
  readonly fade: string | undefined;
  /**
   * 0 until the strip has been measured.
   */
  readonly width: number;
}

/** Follows how much of the strip is in view, and says whether its tabs have room. */
function useStripView(
  strip: { readonly current: HTMLElement | null },
  tabs: readonly NamedTab[],
  onOverflow: (overflows: boolean) => void,
): StripView {
  const [fade, setFade] = useState<string>();
  const [width, setWidth] = useState(0);
  // Keeps its identity only as long as onOverflow does. A callback that is new on each render
  // would make the effects below measure and subscribe again each time.
  const measure = useCallback(() => {
    const element = strip.current;
    if (!element) return;
    const { scrollLeft, clientWidth, scrollWidth } = element;
    setWidth(clientWidth);
    // The scroll position can be a fraction while the two widths are whole numbers, hence one
    // pixel of tolerance. With 300 of 500 pixels in view, a position of 199.5 gives 499.5, which
    // is not below 499, so the end counts as reached.
    setFade(tabStripFade(scrollLeft > 0, scrollLeft + clientWidth < scrollWidth - 1));
    onOverflow(scrollWidth > clientWidth);
  }, [strip, onOverflow]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other tabs need other room.
  useLayoutEffect(measure, [measure, tabs]);
  // The observer notices another width of the strip and the listener its scrolling. Other tabs
  // change neither, which is why the layout effect above measures for them.
  useEffect(() => {
    const element = strip.current;
    if (!element) return;
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    element.addEventListener("scroll", measure, { passive: true });
    return () => {
      observer.disconnect();
      element.removeEventListener("scroll", measure);
    };
  }, [strip, measure]);
  return { fade, width };
}
