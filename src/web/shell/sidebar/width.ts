export const DEFAULT_WIDTH = 264;
export const MIN_WIDTH = 200;
const MAX_WIDTH = 480;
/** What the page beside the sidebar keeps, if there is room. */
const MAIN_PANE_MIN = 560;

export const maxSidebarWidth = (windowWidth: number, panelWidth: number): number =>
  Math.max(MIN_WIDTH, Math.min(MAX_WIDTH, windowWidth - panelWidth - MAIN_PANE_MIN));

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
