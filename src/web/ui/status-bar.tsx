import type { ReactNode } from "react";

interface StatusBarProps {
  /** Keeps clear of the caption buttons of the window; below them where it is narrow. */
  readonly besideControls?: boolean;
  readonly children: ReactNode;
}

/** One line along the top of the page, about the application itself. */
export const StatusBar = ({ besideControls = false, children }: StatusBarProps) => (
  <div
    role="status"
    data-status-bar
    className={`flex min-h-control shrink-0 items-center justify-center gap-space-8 border-subtle border-b bg-surface px-space-16 text-secondary text-small ${besideControls ? "pr-[calc(var(--spacing-window-controls)+var(--spacing-space-12))] phone:pt-control phone:pr-space-16" : ""}`}
  >
    {children}
  </div>
);
