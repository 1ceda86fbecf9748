// Where the button stands that quotes a selection: close to it, but over none of its lines.

type Box = Pick<DOMRect, "left" | "top" | "right" | "bottom">;

interface Place {
  readonly x: number;
  readonly y: number;
}

interface Bounds {
  readonly minX: number;
  readonly maxX: number;
  readonly minY: number;
  readonly maxY: number;
}

/** From the edges of what is visible, and from the chip that leads to new messages. */
const MARGIN = 8;
const GAP = 8;
/** On a touch screen the system's own handles and menu stand around the selection. */
const TOUCH_GAPS = { below: 20, above: 64 };

const clamp = (value: number, low: number, high: number) => Math.max(low, Math.min(value, high));

export function clearOf(chip: Box | null, x: number, y: number, width: number, height: number): boolean {
  if (!chip) return true;
  return x + width <= chip.left || x >= chip.right || y + height <= chip.top || y >= chip.bottom;
}

/** A place left or right of the lines, as near to the wanted height as there is one. */
export function placeBesideLines(
  lines: readonly Box[],
  preferredY: number,
  width: number,
  height: number,
  { minX, maxX, minY, maxY }: Bounds,
  gap: number,
  chip: Box | null,
): Place | null {
  const heights = [
    preferredY,
    ...lines.flatMap(({ top, bottom }) => [
      top - height,
      bottom,
      clamp((top + bottom - height) / 2, minY, maxY),
    ]),
    ...(chip ? [chip.top - height, chip.bottom] : []),
  ]
    .filter((y) => y >= minY && y <= maxY)
    .sort((a, b) => Math.abs(a - preferredY) - Math.abs(b - preferredY));
  for (const y of heights) {
    const beside = lines.filter(({ top, bottom }) => top < y + height && bottom > y);
    if (beside.length === 0) continue;
    const right = Math.max(...beside.map((line) => line.right)) + gap;
    const left = Math.min(...beside.map((line) => line.left)) - gap - width;
    const isInChip = chip !== null && chip.top < y + height && chip.bottom > y;
    const places = [
      right <= maxX && clearOf(chip, right, y, width, height) && right,
      left >= minX && clearOf(chip, left, y, width, height) && left,
      isInChip && chip.right >= right && chip.right <= maxX && chip.right,
      isInChip && chip.left - width <= left && chip.left - width >= minX && chip.left - width,
    ];
    const x = places.find((place) => place !== false);
    if (x !== undefined) return { x, y };
  }
  return null;
}

/** What can be seen of the page, or of the part of it that scrolls. */
function visibleBox(scroller: Element | null): Box {
  const view = window.visualViewport;
  const left = view?.offsetLeft ?? 0;
  const top = view?.offsetTop ?? 0;
  const right = left + (view?.width ?? window.innerWidth);
  const bottom = top + (view?.height ?? window.innerHeight);
  if (!scroller) return { left, top, right, bottom };
  const box = scroller.getBoundingClientRect();
  const innerLeft = box.left + scroller.clientLeft;
  const innerTop = box.top + scroller.clientTop;
  return {
    left: Math.max(left, innerLeft),
    top: Math.max(top, innerTop),
    right: Math.min(right, innerLeft + scroller.clientWidth),
    bottom: Math.min(bottom, innerTop + scroller.clientHeight),
  };
}

function chipBox(chip: Element | null): Box | null {
  const box = chip?.getBoundingClientRect();
  if (!box || box.width === 0 || box.height === 0) return null;
  return {
    left: box.left - MARGIN,
    top: box.top - MARGIN,
    right: box.right + MARGIN,
    bottom: box.bottom + MARGIN,
  };
}

/** Puts the button to the selected part of the message; where there is no room for it, hides it. */
export function placeQuoteButton(
  message: Element,
  button: HTMLElement,
  range: Range,
  scroller: Element | null,
  jumpChip: Element | null,
  coarse: boolean,
): void {
  const place = placeAtSelection(button, range, visibleBox(scroller), chipBox(jumpChip), coarse);
  button.style.visibility = place ? "visible" : "hidden";
  if (!place) return;
  const { left, top } = message.getBoundingClientRect();
  button.style.left = `${place.x - left}px`;
  button.style.top = `${place.y - top}px`;
}

function placeAtSelection(
  button: HTMLElement,
  range: Range,
  seen: Box,
  chip: Box | null,
  coarse: boolean,
): Place | null {
  const { offsetWidth: width, offsetHeight: height } = button;
  const lines = [...range.getClientRects()].filter(
    (line) =>
      line.width > 0 &&
      line.left < seen.right &&
      line.right > seen.left &&
      line.top < seen.bottom &&
      line.bottom > seen.top,
  );
  const last = lines.at(-1);
  const bounds: Bounds = {
    minX: seen.left + MARGIN,
    maxX: seen.right - MARGIN - width,
    minY: seen.top + MARGIN,
    maxY: seen.bottom - MARGIN - height,
  };
  if (!last || bounds.maxX < bounds.minX || bounds.maxY < bounds.minY) return null;
  const gaps = coarse ? TOUCH_GAPS : { below: GAP, above: GAP };
  const x = clamp((last.left + last.right - width) / 2, bounds.minX, bounds.maxX);
  const below = Math.max(...lines.map(({ bottom }) => bottom)) + gaps.below;
  const above = Math.min(...lines.map(({ top }) => top)) - gaps.above - height;
  const y = [below, above].find(
    (place) => place >= bounds.minY && place <= bounds.maxY && clearOf(chip, x, place, width, height),
  );
  if (y !== undefined) return { x, y };
  const middle = clamp((last.top + last.bottom - height) / 2, bounds.minY, bounds.maxY);
  return placeBesideLines(lines, middle, width, height, bounds, gaps.below, chip);
}
