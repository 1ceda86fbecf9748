import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { toolKind } from "@mivo/shared/tools/classify";
import { useEffect, useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import type { EventLog } from "../../stores/event-log";
import { stopsWriting } from "../../stores/turn-ends";

/** A step that is done by then needs no line of its own. */
const LONG_STEP_MS = 10_000;

type ToolCall = Extract<SessionEvent, { readonly type: "tool_call" }>;

/** The steps of the turn under way that have not ended, the first one first. */
export function pendingToolCalls(events: EventLog): readonly ToolCall[] {
  const ended = new Set<string>();
  const pending: ToolCall[] = [];
  for (let index = events.length - 1; index >= 0; index -= 1) {
    const event = events.at(index);
    if (!event || stopsWriting(event)) break;
    if (event.type === "tool_result") ended.add(event.payload.call_id);
    else if (event.type === "tool_call" && !ended.has(event.payload.call_id)) pending.unshift(event);
  }
  return pending;
}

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
  const isCounting = calls.length > 0;
  useEffect(() => {
    if (!isCounting) return;
    setNow(Date.now());
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [isCounting]);
  return calls
    .filter(({ at }) => now - at > LONG_STEP_MS)
    .map(({ at, payload }) => {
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
