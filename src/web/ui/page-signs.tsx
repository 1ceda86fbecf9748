import type { ReactNode } from "react";
import { useNarrowWindow } from "./window-size";

/** What comes and goes at the top of a page. It lies over the page, so that no button moves under the pointer. */
export function PageSigns({ children }: { readonly children: ReactNode }) {
  // Beside a title and the window's buttons there has to be room.
  const belowHeader = useNarrowWindow();
  return (
    <div
      className={`pointer-events-none relative z-(--z-bar) flex h-0 flex-col items-center gap-space-8 px-space-16 ${belowHeader ? "top-[calc(var(--spacing-header)+var(--spacing-space-8))]" : "top-space-8"}`}
    >
      {children}
    </div>
  );
}

interface PageSignProps {
  /** It ends with a button. */
  readonly withButton?: boolean;
  readonly children: ReactNode;
}

export const PageSign = ({ withButton = false, children }: PageSignProps) => (
  <div
    role="status"
    className={`mivo-no-drag pointer-events-auto flex h-max min-h-control min-w-0 max-w-full shrink-0 items-center gap-space-8 rounded-lg border border-strong bg-overlay py-space-4 pl-space-12 text-small shadow-overlay ${withButton ? "pr-space-4" : "pr-space-12"}`}
  >
    {children}
  </div>
);
