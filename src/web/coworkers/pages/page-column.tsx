/*
 * Lays a page's content out as one centred column below the title bar, no wider than the class
 * picked by `holds`.
 */
import type { ReactNode } from "react";
import { BelowTitleBar } from "../../window/chrome";

interface PageColumnProps {
  readonly children: ReactNode;
  readonly holds?: keyof typeof WIDTHS;
}

/**
 * The keys double as the allowed values of `holds`, so a new width needs only an entry here.
 */
const WIDTHS = { text: "max-w-measure", form: "max-w-measure-narrow", table: "max-w-dialog-wide" } as const;

export const PageColumn = ({ children, holds = "text" }: PageColumnProps) => (
  <BelowTitleBar>
    <div
      className={`mx-auto flex min-h-full w-full shrink-0 flex-col gap-space-20 px-space-32 pt-space-16 pb-space-28 phone:px-space-16 ${WIDTHS[holds]}`}
    >
      {children}
    </div>
  </BelowTitleBar>
);
