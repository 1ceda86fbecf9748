import { type RefObject, useEffect, useRef } from "react";
import { useKeptFocus } from "../../ui/kept-focus";

/** What comes and goes in the list. Its first button is where the keyboard goes on. */
const ENTRY = "[data-needs-row], [data-needs-result]";
const CONTROL = "button, a, input, textarea, summary";
/** What opens over the list and belongs to it. */
const ABOVE = "dialog, [role='menu']";

/**
 * What was answered leaves the list, and with it the button that the person pressed. The keyboard then goes on with
 * what follows, or with the heading when that was all. `looks`: what changes when something leaves, or a dialog does.
 */
export function useRowFocus(
  looks: readonly [groups: unknown, results: unknown, dialog: unknown],
  heading: RefObject<HTMLElement | null>,
): RefObject<HTMLDivElement | null> {
  const list = useRef<HTMLDivElement>(null);
  /** How much of the list stands before the control that the person used last; null where that is elsewhere. */
  const place = useRef<number | null>(null);

  useEffect(() => {
    const notePlace = ({ target }: Event) => {
      if (!(target instanceof Element) || target.closest(ABOVE)) return;
      const isBefore = (entry: Element) =>
        !entry.contains(target) &&
        (entry.compareDocumentPosition(target) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;
      const isUsed = list.current?.contains(target) && target.closest(CONTROL);
      place.current = isUsed ? entriesIn(list.current).filter(isBefore).length : null;
    };
    document.addEventListener("focusin", notePlace);
    // A press beside all controls takes focus away, and nothing should bring it back.
    document.addEventListener("pointerdown", notePlace);
    return () => {
      document.removeEventListener("focusin", notePlace);
      document.removeEventListener("pointerdown", notePlace);
    };
  }, []);

  const next = () => {
    if (place.current === null) return null;
    const entries = entriesIn(list.current);
    return (entries[place.current] ?? entries.at(-1))?.querySelector("button") ?? heading.current;
  };
  const [groups, results, dialog] = looks;
  useKeptFocus(groups, next);
  useKeptFocus(results, next);
  useKeptFocus(dialog, next);
  return list;
}

const entriesIn = (list: HTMLElement | null): readonly HTMLElement[] => [
  ...(list?.querySelectorAll<HTMLElement>(ENTRY) ?? []),
];
