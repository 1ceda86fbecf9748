/*
 * Draws one waiting thing as a button with a title, a caption and perhaps a badge, above content
 * that the button shows and hides. The content function is not called before the first opening;
 * after that the content stays mounted and is merely hidden. When the screen calls for the row, it
 * opens during render, and an effect then moves the focus and the scroll position to it.
 */
import { type ReactNode, useEffect, useId, useRef, useState } from "react";
import type { I18n } from "../../i18n/use-i18n";
import { formatShortAge } from "../../i18n/when";
import { BaseButton } from "../../ui/button";
import { focusElement } from "../../ui/focus";
import { Icon } from "../../ui/icon";
import type { InboxRow } from "./groups";

interface NeedsYouRowProps {
  /**
   * Part of both the text key and the tracking name, so each kind needs a text under
   * `needsYou.kind`.
   */
  readonly kind: InboxRow["kind"];
  readonly title: ReactNode;
  /** Who asks, where neither the title nor what stands above the row says so. */
  readonly asker?: string | null;
  readonly at: number | null;
  /** Stands at the row's end. */
  readonly badge: string | null;
  /** The person came to the screen for it. */
  readonly isCalledFor?: boolean;
  readonly i18n: I18n;
  readonly moment: Date;
  /** All there is to say and to answer, drawn once the row is open. */
  readonly children: () => ReactNode;
}

/** One thing that waits, in a line until the person opens it. */
export function NeedsYouRow({
  kind,
  title,
  asker = null,
  at,
  badge,
  isCalledFor = false,
  ...props
}: NeedsYouRowProps) {
  const { i18n, moment, children } = props;
  const { text, locale, formatWhen } = i18n;
  const [isOpen, setIsOpen] = useState(false);
  // Turns true at the first opening and never back, which keeps the content mounted when the row
  // closes.
  const [wasOpened, setWasOpened] = useState(false);
  const [wasCalledFor, setWasCalledFor] = useState(false);
  // State set during render makes React run the component again before anything is drawn. The
  // condition is false by then, so this ends after one more pass.
  if (isOpen && !wasOpened) setWasOpened(true);
  // Reacts to a change of `isCalledFor`, not to its value, so the person can close a row that is
  // still called for. Mounted with true, the first pass sets both states, the second sets
  // `wasOpened`, and the third settles with the row open. A change back to false leaves the row as
  // it is.
  if (isCalledFor !== wasCalledFor) {
    setWasCalledFor(isCalledFor);
    setIsOpen(isOpen || isCalledFor);
  }
  const id = useId();
  const row = useRef<HTMLLIElement>(null);
  useEffect(() => {
    // By the time the effect runs, the row is already drawn open, so the centring counts its full
    // height. The first button in the row is the one that opens it.
    if (!isCalledFor) return;
    focusElement(row.current?.querySelector("button"));
    row.current?.scrollIntoView({ block: "center" });
  }, [isCalledFor]);
  // NaN or Infinity would make an invalid Date, so they count as no date, just like null.
  const date = at === null || !Number.isFinite(at) ? null : new Date(at);
  // The short age comes first, and formatWhen steps in where that gives null. Without a date this
  // is null, and the caption leaves it out: with no asker either, only the text of the kind
  // remains.
  const age = date && (formatShortAge(date, moment, locale) ?? formatWhen(date, moment));
  return (
    <li ref={row} data-needs-row className="border-subtle not-first:border-t">
      <BaseButton
        track={`needsYou.kind.${kind}`}
        availableReadOnly
        expanded={isOpen}
        controls={`${id}-content`}
        labelledBy={badge === null ? `${id}-title` : `${id}-title ${id}-badge`}
        describedBy={`${id}-kind`}
        onClick={() => setIsOpen(!isOpen)}
        className="flex w-full items-center gap-space-12 px-space-14 py-space-10 text-left transition-colors duration-(--duration-fast) ease-out hover:bg-raised focus-visible:-outline-offset-2"
      >
        <span className="flex min-w-0 flex-1 items-center gap-space-12 phone:flex-col phone:items-start phone:gap-space-6">
          <span className="flex min-w-0 max-w-full flex-1 flex-col">
            <span id={`${id}-title`} className={`text-small ${isOpen ? "wrap-anywhere" : "truncate"}`}>
              {title}
            </span>
            <span id={`${id}-kind`} className="text-caption text-secondary">
              {[asker, text(`needsYou.kind.${kind}`), age].filter((part) => part !== null).join(" · ")}
            </span>
          </span>
          {badge !== null && (
            <span
              id={`${id}-badge`}
              className="max-w-[40%] shrink-0 truncate rounded-full bg-accent-soft px-space-8 text-accent-text text-caption phone:max-w-full"
            >
              {badge}
            </span>
          )}
        </span>
        <Icon
          name="chevron-right"
          size={14}
          className={`text-secondary transition-transform duration-(--duration-fast) ease-out ${isOpen ? "rotate-90" : ""}`}
        />
      </BaseButton>
      {/* What was typed there stays when the row is closed. */}
      <div id={`${id}-content`} hidden={!isOpen} className="px-space-14 pt-space-4 pb-space-14">
        {wasOpened && children()}
      </div>
    </li>
  );
}
