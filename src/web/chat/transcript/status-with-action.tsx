import { type ReactNode, useContext } from "react";
import { STATUS_ROW, WorkingChipContext } from "./scroll";

/** A line that says how things stand, with what the person can do about it. */
export function StatusWithAction({
  children,
  action,
}: {
  readonly children: ReactNode;
  readonly action?: ReactNode;
}) {
  const isInChip = useContext(WorkingChipContext);
  if (!action || isInChip) return children;
  return (
    <div {...STATUS_ROW} className="flex flex-wrap items-center gap-x-space-12 gap-y-space-4">
      {children}
      {action}
    </div>
  );
}
