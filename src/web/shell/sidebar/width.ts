/*
 * Works out how wide the sidebar may be: maxSidebarWidth finds the limit for a window, within
 * which the other functions keep a wanted width or one moved by a key.
 */
import { MAIN_PANE_MIN_WIDTH, SIDEBAR_WIDTH } from "../../ui/pane-widths";

const { min: MIN_WIDTH, max: MAX_WIDTH } = SIDEBAR_WIDTH;

/**
 * The minimum is applied last, so a window with too little room gives MIN_WIDTH and not a negative
 * number.
 */
export const maxSidebarWidth = (windowWidth: number, panelWidth: number): number =>
  Math.max(MIN_WIDTH, Math.min(MAX_WIDTH, windowWidth - panelWidth - MAIN_PANE_MIN_WIDTH));

/**
 * Here `max` has the last word, so it must not lie below MIN_WIDTH; maxSidebarWidth keeps to that.
 */
export const clampSidebarWidth = (width: number, max: number): number =>
  Math.min(max, Math.max(MIN_WIDTH, Math.round(width)));

/** Where a key takes the sidebar's edge; null for keys that do not move it. */
export function widthAfterKey(
  { key, shiftKey }: { readonly key: string; readonly shiftKey: boolean },
  width: number,
  max: number,
): number | null {
  const step = shiftKey ? 64 : 16;
  switch (key) {
    case "ArrowLeft":
      return clampSidebarWidth(width - step, max);
    case "ArrowRight":
      return clampSidebarWidth(width + step, max);
    case "Home":
      return MIN_WIDTH;
    case "End":
      return max;
    default:
      return null;
  }
}
