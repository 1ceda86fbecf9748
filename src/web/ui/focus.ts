import type { FocusEvent, KeyboardEvent } from "react";

export function focusElement(element: HTMLElement | null | undefined) {
  element?.focus();
}

/** What had the focus is gone, or out of reach. */
export function isFocusLost(): boolean {
  const { activeElement: active, body } = document;
  return active === body || Boolean(active?.closest("[inert]"));
}

/**
 * For a region that takes the focus only so that keys scroll it. Whoever has clicked in there and then presses a key sees no ring
 * around all of it; whoever came by keyboard does.
 */
export function ringRegionByKeyboard({ target, currentTarget: region }: FocusEvent<HTMLElement>) {
  if (target === region) region.style.outline = region.matches(":focus-visible") ? "" : "none";
}

export const FOCUSABLE = "button, input, select, textarea, a[href], summary, iframe, [tabindex='0']";

/** What Tab stops at inside the container, in the order of the document. */
export function focusableElements(container: HTMLElement | null | undefined): readonly HTMLElement[] {
  if (!container) return [];
  return [...container.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) =>
      element.tabIndex >= 0 &&
      !element.matches(":disabled") &&
      element.checkVisibility({ visibilityProperty: true }) &&
      (!isRadio(element) || isRadioTabStop(container, element)),
  );
}

const isRadio = (element: HTMLElement): element is HTMLInputElement =>
  element instanceof HTMLInputElement && element.type === "radio";

/** Tab stops at one radio of a group: the checked one, or the first while none is. */
function isRadioTabStop(container: HTMLElement, radio: HTMLInputElement): boolean {
  const name = CSS.escape(radio.name);
  const group = [
    ...container.querySelectorAll<HTMLInputElement>(`input[type="radio"][name="${name}"]:enabled`),
  ];
  return radio === (group.find(({ checked }) => checked) ?? group[0]);
}

/** Where Tab has to go instead of its usual way, which would leave the list. */
export function tabWrapTarget(
  list: readonly HTMLElement[],
  active: Element | null,
  backwards: boolean,
): HTMLElement | undefined {
  const last = list.length - 1;
  const position = active instanceof HTMLElement ? list.indexOf(active) : -1;
  if (backwards) return position <= 0 ? list[last] : undefined;
  return position === -1 || position === last ? list[0] : undefined;
}

/** Keeps Tab inside the element that has this as its key handler. */
export function trapTabKey(event: KeyboardEvent<HTMLElement>) {
  if (event.defaultPrevented || event.key !== "Tab") return;
  event.stopPropagation();
  const elements = focusableElements(event.currentTarget);
  // A menu that closed on this very key has already given focus back, so the event's own target may be gone.
  const target = tabWrapTarget(elements, document.activeElement, event.shiftKey);
  if (!target && elements.length > 0) return;
  event.preventDefault();
  focusElement(target);
}
