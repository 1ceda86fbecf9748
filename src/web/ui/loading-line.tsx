/*
 * Draws a spinner and the given content side by side, as a paragraph of its own or within running
 * text.
 */
import type { AriaRole, ReactNode } from "react";
import { Icon } from "./icon";

interface LoadingLineProps {
  readonly children: ReactNode;
  readonly role?: AriaRole;
  /** Stands in running text. */
  readonly inline?: boolean;
}

/** Says what is going on, beside a spinner. */
export function LoadingLine({ children, role, inline = false }: LoadingLineProps) {
  // A `p` may not stand inside another `p`, so running text takes a `span`.
  const Line = inline ? "span" : "p";
  return (
    <Line
      role={role}
      className={
        inline
          ? "inline-flex items-center gap-space-6"
          : "flex items-center gap-space-8 text-secondary text-small"
      }
    >
      <Icon name="loader" size={14} className="animate-spin" />
      <span className="wrap-anywhere min-w-0">{children}</span>
    </Line>
  );
}
