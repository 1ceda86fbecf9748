import type { ReactNode } from "react";
import { featureOff } from "../device/bridge";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { BaseButton, Button, LINK_BUTTON_CLASSES } from "./button";
import { Icon } from "./icon";
import type { IconName } from "./icons";
import { noticeParts } from "./notice-parts";
import type { ReportStart } from "./toasts";

export interface BannerAction {
  readonly label: string;
  readonly track: MessageKey;
  readonly onClick: () => void;
  readonly variant?: "primary" | "secondary" | "ghost";
  readonly disabled?: boolean;
  readonly busy?: boolean;
  /** Stays usable while the page shows its read-only copy. */
  readonly availableReadOnly?: boolean;
}

interface BannerProps {
  readonly tone: "error" | "neutral" | "dashed";
  readonly title: ReactNode;
  readonly detail?: ReactNode;
  readonly icon: IconName;
  readonly action?: BannerAction;
  readonly extra?: BannerAction;
  readonly alternatives?: readonly BannerAction[];
  /** Offers to report the problem. */
  readonly report?: ReportStart;
}

const TONES = {
  error: { box: "border-danger bg-danger-soft", icon: "text-danger" },
  neutral: { box: "border-subtle bg-surface", icon: "text-secondary" },
  dashed: { box: "border-strong border-dashed", icon: "text-secondary" },
} as const;

/** A notice for as long as a state lasts, in the place that the state is about. */
export function Banner({ tone, title, detail, icon, action, extra, alternatives = [], report }: BannerProps) {
  const look = TONES[tone];
  const actions = [action, extra, ...alternatives].filter((each) => each !== undefined);
  const { ReportThisButton, CapacityPanel } = noticeParts();
  const hasReport = report !== undefined && ReportThisButton !== undefined;
  const isFull = report?.code === "session_limit_reached" && !featureOff("localHost");
  return (
    <div
      role={tone === "error" ? "alert" : "status"}
      className={`flex flex-col gap-space-14 rounded-lg border p-space-14 ${look.box}`}
    >
      {/* Buttons that have no room beside the text stand below it, not below the icon. */}
      <div className="flex flex-wrap items-center gap-x-space-16 gap-y-space-12 pl-[calc(var(--spacing-space-16)+var(--spacing-space-10))]">
        <div className="-ml-[calc(var(--spacing-space-16)+var(--spacing-space-10))] flex min-w-0 flex-1 basis-popover gap-space-10">
          <span className={`flex h-lh items-center ${look.icon}`}>
            <Icon name={icon} />
          </span>
          <div className="wrap-anywhere flex min-w-0 flex-1 flex-col gap-space-2">
            <p className="font-semibold">{title}</p>
            {detail && <div className="text-pretty text-secondary text-small">{detail}</div>}
          </div>
        </div>
        {(actions.length > 0 || hasReport) && (
          <div className="flex max-w-full flex-wrap items-center gap-space-8">
            {actions.map(({ label, variant = "secondary", ...button }) => (
              <Button key={label} variant={variant} {...button}>
                {label}
              </Button>
            ))}
            {hasReport && <ReportThisButton report={report} />}
          </div>
        )}
      </div>
      {isFull && CapacityPanel && <CapacityPanel />}
    </div>
  );
}

interface StatusStripProps {
  readonly title: ReactNode;
  readonly icon: IconName;
  readonly action: {
    readonly label: string;
    readonly track: MessageKey;
    readonly onClick: () => void;
    readonly disabled?: boolean;
  };
}

/** The smallest notice: one line with one thing to do. */
export function StatusStrip({ title, icon, action }: StatusStripProps) {
  return (
    <div role="status" className="flex items-center gap-space-8 text-small">
      <Icon name={icon} size={14} className="text-secondary" />
      <span className="wrap-anywhere min-w-0 font-semibold">{title}</span>
      <BaseButton
        track={action.track}
        disabled={action.disabled}
        onClick={action.onClick}
        className={`shrink-0 ${LINK_BUTTON_CLASSES}`}
      >
        {action.label}
      </BaseButton>
    </div>
  );
}
