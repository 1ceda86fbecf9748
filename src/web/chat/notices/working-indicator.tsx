import { type ReactNode, useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { useDiscoveryDelayed } from "../../stores/harnesses";
import type { BusyRetry } from "../../stores/session-status";
import { LoadingLine } from "../../ui/loading-line";
import { useStartingStage, useStillStartingText } from "../../ui/waits";
import { BESIDE_AVATAR_CLASS } from "../transcript/bubble-classes";
import { STATUS_ROW } from "../transcript/scroll";
import { StartingIndicator, TypingIndicator } from "../transcript/status-lines";
import { StatusWithAction } from "../transcript/status-with-action";

export interface WorkInProgress {
  /** null while it waits for the person, who sees what for. */
  readonly label: string | null;
  /** The session is not there yet. */
  readonly starting: boolean;
  /** Stands beside the line. */
  readonly action: ReactNode;
  /** The AI app waits for its provider, whose name it may not have told: then it bears the app's. */
  readonly retry?: BusyRetry | null;
  readonly app?: string;
  /** Gemini is at work and has said and done nothing yet. */
  readonly quiet?: boolean;
}

interface ModelRetryProps {
  readonly retry: BusyRetry;
  readonly app: string;
  readonly action: ReactNode;
}

/** Counts down to the next time that the AI app asks its provider. Another attempt needs another key. */
export function ModelRetryCountdown({ retry, app, action }: ModelRetryProps) {
  const { text, formatNumber } = useI18n();
  const { attempt, nextRetryAt, reason } = retry;
  const [remainingMs] = useState(() => nextRetryAt && Math.max(0, nextRetryAt - Date.now()));
  const { elapsedMs } = useStartingStage(undefined, true);
  const provider = retry.provider ?? app;
  const facts = [
    text(reason === "busy" ? "chat.modelRetry.reasonBusy" : "chat.modelRetry.reasonRateLimited", {
      provider,
    }),
    text("chat.modelRetry.attempt", { attempt: formatNumber(attempt) }),
  ].join(" ");
  const seconds = remainingMs === null ? null : Math.ceil(Math.max(0, remainingMs - elapsedMs) / 1000);
  return (
    <StatusWithAction action={action}>
      <div {...STATUS_ROW} className="flex min-w-0 flex-col gap-space-2">
        <LoadingLine role="status">{text("chat.modelRetry.title", { provider })}</LoadingLine>
        <p className="text-pretty text-caption text-secondary tabular-nums">
          {seconds === null
            ? facts
            : `${facts}. ${text("chat.modelRetry.next", { seconds: formatNumber(seconds) })}`}
        </p>
      </div>
    </StatusWithAction>
  );
}

/** What the coworker does just now, in line with what it says. */
export const WorkingIndicator = (work: WorkInProgress) => (
  <div className={BESIDE_AVATAR_CLASS} {...STATUS_ROW}>
    <WorkingLine {...work} />
  </div>
);

/** The line alone. */
export function WorkingLine(work: WorkInProgress) {
  const { label, starting, action, retry, app = "", quiet = false } = work;
  const { text } = useI18n();
  const stillStarting = useStillStartingText(starting);
  const isLowOnMemory = useDiscoveryDelayed() && starting;
  const shown = isLowOnMemory ? text("engines.discovery.memoryDelay") : (stillStarting ?? label);
  const line = shown !== null && (
    <StatusWithAction action={action}>
      <TypingIndicator label={shown} />
    </StatusWithAction>
  );
  if (label === null) return action;
  if (retry) return <ModelRetryCountdown key={retry.attempt} retry={retry} app={app} action={action} />;
  return quiet ? <StartingIndicator active untilSlow={line} action={action} /> : line;
}
