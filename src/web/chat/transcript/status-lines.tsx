import type { ReactNode } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { Button } from "../../ui/button";
import { LoadingLine } from "../../ui/loading-line";
import { noticeParts } from "../../ui/notice-parts";
import {
  antigravityStartingText,
  formatElapsed,
  START_WAIT_LIMIT_MS,
  useStartingStage,
} from "../../ui/waits";
import { STATUS_ROW } from "./scroll";
import { StatusWithAction } from "./status-with-action";

const DOT_DELAYS = ["", "[animation-delay:200ms]", "[animation-delay:400ms]"];

/** Says that the coworker is at work. */
export function TypingIndicator({ label }: { readonly label: string }) {
  return (
    <p role="status" {...STATUS_ROW} className="flex items-center gap-space-8 text-secondary text-small">
      <span aria-hidden="true" className="flex gap-space-4">
        {DOT_DELAYS.map((delay) => (
          <span
            key={delay}
            className={`size-dot animate-pulse rounded-full bg-secondary [animation-duration:var(--duration-pulse)] motion-reduce:animate-none ${delay}`}
          />
        ))}
      </span>
      <span className="wrap-anywhere min-w-0">{label}</span>
    </p>
  );
}

interface StartingIndicatorProps {
  readonly active: boolean;
  readonly startingLabel?: string;
  /** Stands in until the start is slow. */
  readonly untilSlow?: ReactNode;
  /** A chat starts, whatever its AI app. */
  readonly chatStart?: boolean;
  readonly action?: ReactNode;
  readonly onRetry?: () => void;
}

/** Follows an AI app that takes long to start. Another key starts the clock anew. */
export function StartingIndicator(props: StartingIndicatorProps) {
  const { active, startingLabel, untilSlow, chatStart = false, action, onRetry } = props;
  const { text } = useI18n();
  const { stage, elapsedMs } = useStartingStage(START_WAIT_LIMIT_MS, active);
  if (!active) return null;
  if (startingLabel === undefined && untilSlow !== undefined && stage !== "slow") return untilSlow;
  const label =
    startingLabel ??
    (chatStart && stage !== "starting"
      ? text("coworkers.form.stillStarting", { time: formatElapsed(elapsedMs) })
      : antigravityStartingText(text, stage, elapsedMs));
  const { ReportThisButton } = noticeParts();
  return (
    <>
      <StatusWithAction action={action}>
        <div {...STATUS_ROW}>
          <LoadingLine role="status">{label}</LoadingLine>
        </div>
      </StatusWithAction>
      {stage === "slow" && onRetry && (
        <div {...STATUS_ROW} className="flex flex-wrap items-center gap-space-8">
          <Button variant="secondary" size="sm" track="common.tryAgain" onClick={onRetry}>
            {text("common.tryAgain")}
          </Button>
          {ReportThisButton && (
            <ReportThisButton
              report={{ title: label, code: "engines.antigravity.slow", key: "engines.antigravity.slow" }}
            />
          )}
        </div>
      )}
    </>
  );
}
