import type { RegistryEntry } from "@mivo/shared/connectors/registry";
import { defaultRangeExtractor, type Range, useVirtualizer } from "@tanstack/react-virtual";
import {
  type FocusEvent,
  type KeyboardEvent,
  memo,
  type ReactNode,
  type RefObject,
  useCallback,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { observeVisibleRect } from "../../hooks/visible-rect";
import { useI18n } from "../../i18n/use-i18n";
import { Button } from "../../ui/button";
import { AlertLine } from "../../ui/dialog";
import { focusableElements, focusElement } from "../../ui/focus";
import { LoadingLine } from "../../ui/loading-line";
import { useReadOnly } from "../../ui/read-only";
import { scrollIntoViewNearest } from "../../ui/scroll";
import type { RegistryList } from "./registry-browse";

/** As many columns as cards have room for, four at most. */
const COLUMNS =
  "grid gap-space-12 grid-cols-[repeat(auto-fill,minmax(max(var(--spacing-card-min),calc((100%-3*var(--spacing-space-12))/4)),1fr))]";
const ESTIMATED_HEIGHT = 220;
const OVERSCAN = 1;
const INITIAL_RECT = { width: 960, height: 800 };
/** How near to the end the person is when more is loaded. */
const NEAR_END = "0px 0px 48px 0px";

export interface RegistryGridProps {
  readonly list: RegistryList;
  /** Names the grid. */
  readonly label: string;
  /** The entry whose dialog is open. */
  readonly openId: string | null;
  /** The cards' buttons can be pressed. */
  readonly canAdd: boolean;
  /** Another function whenever the cards have changed. */
  readonly draw: (entry: RegistryEntry) => ReactNode;
  readonly onMore: (cursor: string) => void;
  readonly onRetry: () => void;
}

/** The cards of the catalog, of which only those near the view are in the page; the keyboard reaches them all. */
export function RegistryGrid(props: RegistryGridProps) {
  const { list, label, openId, canAdd, draw, onMore, onRetry } = props;
  const { entries, phase, cursor } = list;
  const { text } = useI18n();
  const grid = useRef<HTMLDivElement>(null);
  const columns = useColumns(grid);
  const openIndex = openId === null ? -1 : entries.findIndex(({ id }) => id === openId);
  const canPress = !useReadOnly() && canAdd;
  const isMoreToCome = cursor !== null && phase !== "page-error";
  const focus = useCardFocus(grid, { count: entries.length, isMoreToCome, openIndex, columns, canPress });
  const rows = useRows(grid, Math.ceil(entries.length / columns), focus.kept, columns);
  return (
    <section
      ref={grid}
      aria-label={label}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: from here the keyboard scrolls through the cards.
      tabIndex={0}
      className="flex flex-col gap-space-16 rounded-sm"
    >
      {/* biome-ignore lint/a11y/useSemanticElements: only some of the cards are there, which a list element cannot say. */}
      <div
        role="list"
        ref={rows.containerRef}
        className="relative shrink-0 [overflow-anchor:none]"
        onFocus={focus.note}
        onBlur={focus.noteEnd}
        onKeyDown={focus.move}
      >
        <div data-columns className={COLUMNS} />
        {rows.getVirtualItems().map(({ key, index: row }) => (
          <div
            key={key}
            role="presentation"
            data-index={row}
            ref={rows.measureElement}
            className={`absolute top-0 left-0 w-full pb-space-12 ${COLUMNS}`}
          >
            {entries.slice(row * columns, (row + 1) * columns).map((entry, column) => (
              // biome-ignore lint/a11y/useSemanticElements: see the list.
              <div
                key={entry.id}
                role="listitem"
                data-card={row * columns + column}
                aria-posinset={row * columns + column + 1}
                aria-setsize={cursor === null ? entries.length : -1}
                className="min-w-0"
              >
                <Card entry={entry} draw={draw} />
              </div>
            ))}
          </div>
        ))}
      </div>
      <NearEnd grid={grid} cursor={phase === "ready" ? cursor : null} onReach={onMore} />
      {phase === "page-error" && (
        <div className="flex flex-wrap items-center gap-space-12">
          <AlertLine>{text("connectors.browse.moreFailed")}</AlertLine>
          <Button
            variant="secondary"
            size="sm"
            track="connectors.browse.retry"
            availableReadOnly
            onClick={() => {
              // The button goes with the error.
              grid.current?.focus({ preventScroll: true });
              onRetry();
            }}
          >
            {text("connectors.browse.retry")}
          </Button>
        </div>
      )}
      {phase === "loading" && (
        <LoadingLine role="status">{text("connectors.browse.loadingMore")}</LoadingLine>
      )}
      {phase === "ready" && cursor === null && (
        <p className="text-center text-secondary text-small">{text("connectors.browse.endOfResults")}</p>
      )}
    </section>
  );
}

/** A card that is in view already is not drawn again while the person scrolls. */
const Card = memo(({ entry, draw }: Pick<RegistryGridProps, "draw"> & { readonly entry: RegistryEntry }) =>
  draw(entry),
);

type Grid = RefObject<HTMLDivElement | null>;

const scrollerOf = (grid: Grid) => grid.current?.closest<HTMLElement>("[data-below-title-bar]") ?? null;

/** How many columns the styles give the grid. */
function useColumns(grid: Grid): number {
  const [columns, setColumns] = useState(1);
  useLayoutEffect(() => {
    const ruler = grid.current?.querySelector("[data-columns]");
    if (!ruler) return;
    const measure = () => setColumns(getComputedStyle(ruler).gridTemplateColumns.split(" ").length);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(ruler);
    return () => observer.disconnect();
  }, [grid]);
  return columns;
}

/** The rows near the view, and those with a card that has to stay. */
function useRows(grid: Grid, count: number, keptCards: readonly number[], columns: number) {
  const [scrollMargin, setScrollMargin] = useState(0);
  const kept = keptCards.map((card) => Math.floor(card / columns)).join();
  const rows = useVirtualizer<HTMLElement, HTMLElement>({
    count,
    getScrollElement: () => scrollerOf(grid),
    estimateSize: () => ESTIMATED_HEIGHT,
    overscan: OVERSCAN,
    initialRect: INITIAL_RECT,
    observeElementRect: observeVisibleRect,
    scrollMargin,
    rangeExtractor: useCallback(
      (range: Range) => {
        const others = kept.split(",").filter(Boolean).map(Number);
        const inList = others.filter((row) => row < range.count);
        return [...new Set([...defaultRangeExtractor(range), ...inList])].sort((one, other) => one - other);
      },
      [kept],
    ),
    directDomUpdates: true,
    directDomUpdatesMode: "position",
  });
  useLayoutEffect(() => {
    const scroller = scrollerOf(grid);
    const page = grid.current?.parentElement;
    if (!scroller || !page) return;
    // What stands above the grid takes more lines in a narrow window.
    const measure = () => {
      const top = grid.current?.getBoundingClientRect().top ?? 0;
      setScrollMargin(Math.round(top - scroller.getBoundingClientRect().top + scroller.scrollTop));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(page);
    return () => observer.disconnect();
  }, [grid]);
  // A row of other cards has another height.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the columns are the reason to measure.
  useLayoutEffect(() => rows.measure(), [rows, columns]);
  return rows;
}

interface Cards {
  readonly count: number;
  readonly isMoreToCome: boolean;
  readonly openIndex: number;
  readonly columns: number;
  readonly canPress: boolean;
}

/** Where the keyboard is among the cards. The card with the focus stays in the page, however far the person scrolls. */
function useCardFocus(grid: Grid, cards: Cards) {
  const { count, isMoreToCome, openIndex, columns, canPress } = cards;
  const [focused, setFocused] = useState(-1);
  /** The card that is to have the focus as soon as it is there. */
  const [wanted, setWanted] = useState(-1);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the card may come with a further page.
  useLayoutEffect(() => {
    const card = grid.current?.querySelector<HTMLElement>(`[data-card="${wanted}"]`);
    if (!card) return;
    focusElement(focusableElements(card)[0]);
    // A dialog that closes gives the focus back out of sight, and React hears nothing of it.
    scrollIntoViewNearest(card);
    setFocused(wanted);
    setWanted(-1);
  }, [grid, wanted, count]);

  // Its dialog is closed, and the card may have scrolled away or have another control now.
  const lastOpen = useRef(openIndex);
  useLayoutEffect(() => {
    if (openIndex === -1 && lastOpen.current !== -1) setWanted(lastOpen.current);
    lastOpen.current = openIndex;
  }, [openIndex]);

  // With other columns the cards are drawn anew.
  const restore = useEffectEvent(() => {
    if (focused !== -1 && document.activeElement === document.body) setWanted(focused);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the columns are the reason.
  useLayoutEffect(() => restore(), [columns]);

  return {
    kept: [focused, openIndex, wanted].filter((card) => card !== -1),
    note({ target }: FocusEvent) {
      setFocused(Number(target.closest<HTMLElement>("[data-card]")?.dataset.card ?? -1));
    },
    noteEnd({ currentTarget, relatedTarget }: FocusEvent) {
      // The focus also ends while the person is in another window.
      if (currentTarget.contains((relatedTarget as Node | null) ?? document.activeElement)) return;
      setFocused(-1);
      setWanted(-1);
    },
    move(event: KeyboardEvent) {
      const card = focused + (event.shiftKey ? -1 : 1);
      const end = isMoreToCome ? count + 1 : count;
      if (event.key !== "Tab" || !canPress || focused === -1 || card < 0 || card >= end) return;
      event.preventDefault();
      setWanted(card);
    },
  };
}

interface NearEndProps {
  readonly grid: Grid;
  /** Null while there is nothing to ask for. */
  readonly cursor: string | null;
  readonly onReach: (cursor: string) => void;
}

/** Asks for more as soon as the end of the cards comes into view. */
function NearEnd({ grid, cursor, onReach }: NearEndProps) {
  const marker = useRef<HTMLDivElement>(null);
  const reach = useEffectEvent(onReach);
  useEffect(() => {
    if (cursor === null || !marker.current) return;
    const observer = new IntersectionObserver(
      (seen) => {
        if (!seen.some(({ isIntersecting }) => isIntersecting)) return;
        observer.disconnect();
        reach(cursor);
      },
      { root: scrollerOf(grid), rootMargin: NEAR_END },
    );
    observer.observe(marker.current);
    return () => observer.disconnect();
  }, [grid, cursor]);
  return <div ref={marker} aria-hidden="true" />;
}
