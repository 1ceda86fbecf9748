import type { ReactNode } from "react";
import { Icon } from "./icon";

/** The headline of a question about what a coworker may do. */
export function ShieldNote({ children }: { readonly children: ReactNode }) {
  return (
    <p className="flex gap-space-8 font-semibold text-body">
      <span className="flex h-lh items-center text-accent-text">
        <Icon name="shield" />
      </span>
      <span className="wrap-anywhere min-w-0">{children}</span>
    </p>
  );
}
