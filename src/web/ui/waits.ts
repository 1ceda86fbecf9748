import { useEffect, useState } from "react";
import { type I18n, useI18n } from "../i18n/use-i18n";

/** A wait counts as long from here on. */
const WAIT_STILL_MS = 20_000;
/** A wait is slow when this little is left of its limit. */
const WAIT_SLOW_MARGIN_MS = 10_000;
/** How long an AI app may take to start. */
export const START_WAIT_LIMIT_MS = 90_000;

interface Wait {
  /** Milliseconds since the epoch. */
  readonly startedAt: number;
}

/** Whether this wait has become a long one. Another wait object starts over. */
export function useWaitedLong(wait: Wait): boolean {
  const [longWait, setLongWait] = useState<Wait | null>(null);
  const isLong = longWait === wait || Date.now() - wait.startedAt >= WAIT_STILL_MS;
  useEffect(() => {
    if (isLong) return;
    const timer = setTimeout(() => setLongWait(wait), wait.startedAt + WAIT_STILL_MS - Date.now());
    return () => clearTimeout(timer);
  }, [wait, isLong]);
  return isLong;
}

type StartingStage = "starting" | "still" | "slow";

export function startingStage(elapsedMs: number, limitMs = Number.POSITIVE_INFINITY): StartingStage {
  if (elapsedMs >= limitMs - WAIT_SLOW_MARGIN_MS) return "slow";
  return elapsedMs >= WAIT_STILL_MS ? "still" : "starting";
}

/** Follows a start by the second while it is active; another key starts the count over. */
export function useStartingStage(
  limitMs: number | undefined,
  active: boolean,
  restartKey: string | number = 0,
): { readonly stage: StartingStage; readonly elapsedMs: number } {
  const wait = `${active} ${restartKey}`;
  const [counted, setCounted] = useState({ wait, elapsedMs: 0 });
  useEffect(() => {
    if (!active) return;
    const start = Date.now();
    const timer = setInterval(() => setCounted({ wait, elapsedMs: Date.now() - start }), 1000);
    return () => clearInterval(timer);
  }, [active, wait]);
  // What was counted of an earlier wait says nothing about this one.
  const elapsedMs = active && counted.wait === wait ? counted.elapsedMs : 0;
  return { stage: startingStage(elapsedMs, limitMs), elapsedMs };
}

/** Minutes and seconds, such as 1:05. */
export function formatElapsed(ms: number): string {
  const seconds = Math.floor(Math.max(0, ms) / 1000);
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}

/** Says that a chat is still starting, once that has taken a while. */
export function useStillStartingText(active: boolean): string | null {
  const { text } = useI18n();
  const { stage, elapsedMs } = useStartingStage(undefined, active);
  return active && stage === "still"
    ? text("coworkers.form.stillStarting", { time: formatElapsed(elapsedMs) })
    : null;
}

export function antigravityStartingText(text: I18n["text"], stage: StartingStage, elapsedMs: number): string {
  switch (stage) {
    case "starting":
      return text("engines.antigravity.starting");
    case "still":
      return text("engines.antigravity.stillStarting", { time: formatElapsed(elapsedMs) });
    case "slow":
      return text("engines.antigravity.slow");
  }
}
