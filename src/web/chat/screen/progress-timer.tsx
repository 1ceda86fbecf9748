/*
 * Shows a line for each pending tool call that has run for more than ten seconds, with its minutes
 * and seconds. The calls are read from the event log on each render, and a clock in state redraws
 * them once a second while there are any.
 */
import { toolKind } from "@mivo/shared/tools/classify";
import { pendingToolCalls } from "@mivo/shared/voice/chat-progress";
import { useEffect, useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import type { EventLog } from "../../stores/event-log";

/** A step that is done by then needs no line of its own. */
const LONG_STEP_MS = 10_000;

interface ProgressTimerProps {
  readonly harness: string;
  readonly events: EventLog;
  /** The coworker is at work. */
  readonly active: boolean;
}

/** Tells how long the steps take that take long. */
export function ProgressTimer({ harness, events, active }: ProgressTimerProps) {
  const { text, formatNumber } = useI18n();
  const calls = active ? pendingToolCalls(events) : [];
  const [now, setNow] = useState(Date.now);
  // The effect hangs on this boolean and not on the calls, so a further call does not restart a
  // timer that already runs.
  const isCounting = calls.length > 0;
  useEffect(() => {
    if (!isCounting) return;
    // The clock stood still while nothing was pending; without this the first second would be
    // measured against an old time.
    setNow(Date.now());
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [isCounting]);
  return calls
    .filter(({ at }) => now - at > LONG_STEP_MS)
    .map(({ at, payload }) => {
      // A step of 75,400 ms gives 75 seconds, shown as 1 minute and 15 seconds.
      const seconds = Math.floor((now - at) / 1000);
      return (
        <p key={payload.call_id} role="timer" className="text-secondary text-small">
          {text(`chat.progress.${toolKind(harness, payload.tool)}`, {
            minutes: formatNumber(Math.floor(seconds / 60)),
            seconds: formatNumber(seconds % 60),
          })}
        </p>
      );
    });
}
