import { type RefObject, useEffect, useLayoutEffect, useRef } from "react";
import { focusElement } from "../../ui/focus";

const ROWS = "[data-needs-row] > button";

/**
 * What was answered leaves the list, and with it the button that the person pressed. The keyboard goes on with what
 * follows, or with the heading when that was all.
 */
export function useRowFocus(
  groups: unknown,
  heading: RefObject<HTMLElement | null>,
): RefObject<HTMLDivElement | null> {
  const list = useRef<HTMLDivElement>(null);
  /** The place in the list where the person was last. */
  const place = useRef<number | null>(null);

  useEffect(() => {
    const notePlace = ({ target }: FocusEvent) => {
      if (!(target instanceof Element)) return;
      const row = target.closest("[data-needs-row]");
      const rows = [...document.querySelectorAll("[data-needs-row]")];
      // A dialog over the page gives focus back by itself.
      if (!target.closest("dialog")) place.current = row ? rows.indexOf(row) : null;
    };
    document.addEventListener("focusin", notePlace);
    return () => document.removeEventListener("focusin", notePlace);
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the groups are what takes rows away.
  useLayoutEffect(() => {
    if (place.current === null || document.activeElement !== document.body) return;
    const rows = list.current?.querySelectorAll<HTMLElement>(ROWS) ?? [];
    focusElement(rows[Math.min(place.current, rows.length - 1)] ?? heading.current);
  }, [groups]);
  return list;
}
