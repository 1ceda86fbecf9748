import { type RefCallback, useCallback, useEffectEvent } from "react";
import { FOCUSABLE, focusableElements, focusElement, isFocusLost } from "./focus";
import { subscribeDialogs } from "./top-layer";

/** An entry may have a list of its own, which goes with it. */
const ENTRY = ":is(li, [role='row']):not(:scope :is(li, [role='row']) *)";
/** What opens over a list and belongs to it. */
const ABOVE = "dialog, [role='menu']";

/**
 * What leaves a list takes along the control that the person used last. The keyboard then goes on with what took its place, and
 * where nothing is left with `otherwise`, or with the nearest control. For an element that stays when the list is empty.
 */
export function useListFocus(otherwise?: () => HTMLElement | null): RefCallback<HTMLElement> {
  const whereElse = useEffectEvent(() => otherwise?.());
  return useCallback((around: HTMLElement | null) => {
    if (!around) return;
    const entries = () => [...around.querySelectorAll<HTMLElement>(ENTRY)];
    /** The control that was used last, and how many entries stand before it; null where that is elsewhere. */
    let last: { readonly control: HTMLElement; readonly place: number } | null = null;

    const noteLast = (target: EventTarget | null) => {
      if (!(target instanceof Element) || target.closest(ABOVE) !== around.closest(ABOVE)) return;
      const control = around.contains(target) && target.closest<HTMLElement>(FOCUSABLE);
      const isBefore = (entry: Element) =>
        !entry.contains(target) &&
        (entry.compareDocumentPosition(target) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;
      last = control ? { control, place: entries().filter(isBefore).length } : null;
    };
    const goOn = () => {
      if (!last || !isFocusLost()) return;
      const { control, place } = last;
      // It may have been disabled for a while.
      if (control.isConnected) return focusElement(control);
      const left = entries();
      const near = [...left.slice(place), ...left.slice(0, place).toReversed()];
      const next = firstControl(near, control);
      if (!next && near.some((entry) => entry.querySelector(":disabled"))) return;
      focusElement(next ?? whereElse() ?? firstControl(partsAround(around)));
    };
    const listening = new AbortController();
    // A press beside all controls takes the focus away, and nothing should bring it back.
    for (const use of ["focusin", "pointerdown"])
      document.addEventListener(use, ({ target }) => noteLast(target), { signal: listening.signal });
    // What came together with the list may have taken the focus.
    noteLast(document.activeElement);
    const changes = new MutationObserver(goOn);
    changes.observe(around, { childList: true, subtree: true, attributeFilter: ["disabled"] });
    // A dialog gives the focus back only after it has ended.
    const stopFollowing = subscribeDialogs(() => queueMicrotask(goOn));
    return () => {
      listening.abort();
      changes.disconnect();
      stopFollowing();
    };
  }, []);
}

/** The first control in the first of these that has any; where there is one that is `like` the lost one, that. */
function firstControl(places: Iterable<HTMLElement>, like?: HTMLElement): HTMLElement | undefined {
  for (const place of places) {
    const controls = focusableElements(place);
    if (controls[0]) return controls.find((control) => like && isAlike(control, like)) ?? controls[0];
  }
  return undefined;
}

const isAlike = (one: HTMLElement, other: HTMLElement): boolean =>
  one.tagName === other.tagName && one.ariaHasPopup === other.ariaHasPopup;

function* partsAround(element: HTMLElement): Generator<HTMLElement> {
  for (let part: HTMLElement | null = element; part; part = part.parentElement) yield part;
}
