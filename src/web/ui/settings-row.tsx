import type { ReactNode } from "react";
import { IconTile } from "./icon-tile";
import type { IconName } from "./icons";

interface SettingsRowProps {
  readonly icon: IconName;
  readonly label: ReactNode;
  readonly detail?: ReactNode;
  /** The control at the end of the row. */
  readonly children?: ReactNode;
  /** Keeps the control on the line of the label, however narrow the row is. */
  readonly inlineTrailing?: boolean;
}

export function SettingsRow({ icon, label, detail, children, inlineTrailing = false }: SettingsRowProps) {
  return (
    <div
      className={`flex min-h-row items-center gap-x-space-16 gap-y-space-8 px-space-14 ${detail ? "py-space-14" : "py-space-8"} ${inlineTrailing ? "" : "flex-wrap"}`}
    >
      <div
        className={`flex min-w-0 flex-1 items-center gap-space-12 ${inlineTrailing ? "" : "basis-card-min"}`}
      >
        <IconTile icon={icon} />
        <div className="flex min-w-0 flex-1 flex-col gap-space-2">
          <div className="wrap-anywhere font-semibold text-body">{label}</div>
          {detail && <div className="text-secondary text-small">{detail}</div>}
        </div>
      </div>
      {children && (
        <div className="ml-auto flex min-w-0 max-w-full shrink-0 items-center gap-space-8">{children}</div>
      )}
    </div>
  );
}
