import type { ReactNode } from "react";
import { BelowTitleBar } from "../../window/chrome";

interface PageColumnProps {
  readonly children: ReactNode;
  /** As narrow as a form reads well. */
  readonly form?: boolean;
}

export const PageColumn = ({ children, form = false }: PageColumnProps) => (
  <BelowTitleBar>
    <div
      className={`mx-auto flex min-h-full w-full flex-col gap-space-20 px-space-32 pt-space-16 pb-space-28 phone:px-space-16 ${form ? "max-w-measure-narrow" : "max-w-measure"}`}
    >
      {children}
    </div>
  </BelowTitleBar>
);
