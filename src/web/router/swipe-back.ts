import { isNaturalScrolling } from "../device/window-state";

/** How far two fingers travel towards "back", in pixels of horizontal wheel movement. */
const SWIPE_BACK_DISTANCE = 120;
/** A pause this long ends the gesture. */
const SWIPE_RESET_MS = 200;

/** What the rule reads of a wheel event. */
export type SwipeMove = Pick<
  WheelEvent,
  | "timeStamp"
  | "deltaX"
  | "deltaY"
  | "deltaMode"
  | "ctrlKey"
  | "shiftKey"
  | "defaultPrevented"
  | "composedPath"
>;

/** Calls `goBack` once per swipe towards the previous screen. */
export function createSwipeBackHandler(goBack: () => void): (event: SwipeMove) => void {
  let lastTime = Number.NEGATIVE_INFINITY;
  let travel = 0;
  /** The gesture has gone back, or belongs to an element that scrolls. */
  let isSettled = false;
  let isNatural = isNaturalScrolling();

  return (event) => {
    if (event.timeStamp - lastTime >= SWIPE_RESET_MS) {
      travel = 0;
      isSettled = false;
    }
    lastTime = event.timeStamp;
    if (isSettled) return;

    if (isNatural !== isNaturalScrolling()) {
      isNatural = !isNatural;
      travel = 0;
    }
    const towardsBack = isNatural ? -event.deltaX : event.deltaX;
    if (!isSwipe(event) || towardsBack <= Math.abs(event.deltaY)) {
      travel = 0;
      return;
    }
    if (event.composedPath().some((target) => canScrollHorizontally(target, event.deltaX))) {
      isSettled = true;
      return;
    }
    travel += towardsBack;
    if (travel < SWIPE_BACK_DISTANCE) return;
    isSettled = true;
    goBack();
  };
}

/** Only a trackpad moves by pixels; with a key held, the movement means something else. */
const isSwipe = ({ defaultPrevented, ctrlKey, shiftKey, deltaMode }: SwipeMove): boolean =>
  !defaultPrevented && !ctrlKey && !shiftKey && deltaMode === 0;

/** Whether the element has more to show in the direction of the movement. */
export function canScrollHorizontally(target: EventTarget, deltaX: number): boolean {
  if (!(target instanceof Element) || target.scrollWidth <= target.clientWidth) return false;
  const { overflowX, direction } = getComputedStyle(target);
  if (overflowX !== "auto" && overflowX !== "scroll") return false;
  const range = target.scrollWidth - target.clientWidth;
  const start = direction === "rtl" ? -range : 0;
  return deltaX < 0 ? target.scrollLeft > start : target.scrollLeft < start + range;
}
