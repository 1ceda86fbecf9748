/*
 * Draws the caption line of a card: an initial hidden from screen readers, text that may wrap, and
 * a time that doesn't shrink to make room for it.
 */
import type { ReactNode } from "react";
import type { I18n } from "../../i18n/use-i18n";
import { initialOf } from "../../ui/page-classes";

interface ItemMetaProps {
  readonly agent: string;
  readonly i18n: I18n;
  readonly moment: Date;
  /**
   * Milliseconds since the epoch, turned into a Date for formatWhen.
   */
  readonly at: number;
  readonly children: ReactNode;
}

/** Who asks, where and when. */
export function ItemMeta({ agent, i18n, moment, at, children }: ItemMetaProps) {
  return (
    <div className="flex gap-space-8 text-caption text-secondary">
      <span aria-hidden="true" className="font-semibold">
        {initialOf(agent)}
      </span>
      <span className="wrap-anywhere min-w-0 flex-1">{children}</span>
      <span className="shrink-0">{i18n.formatWhen(new Date(at), moment)}</span>
    </div>
  );
}
