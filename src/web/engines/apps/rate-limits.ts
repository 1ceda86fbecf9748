import type { Harness } from "@mivo/shared/runtime/protocol/tools";
import type { I18n } from "../../i18n/use-i18n";
import { isSameDay } from "../../i18n/when";
import { aiAppName } from "./names";

// What a person is told when an AI app has no use left for now.

/** Usage limits that keep a coworker from working. */
export interface EngineLimit {
  /** The AI apps, the first one first in the texts. */
  readonly engines: readonly string[];
  /** Null: nobody knows. */
  readonly resetsAt: number | null;
}

/** When the AI app can work again, by what it reported itself and by its used-up quotas. */
export function engineQuotaReset(
  engine: string,
  harnesses: readonly Harness[],
  reported: number | null,
): number | null {
  const quota = harnesses.find(({ id }) => id === engine)?.quota;
  const used = [quota?.five_hour, quota?.weekly, quota?.unknown].map((window) =>
    window?.used_percent === 100 ? window.resets_at : null,
  );
  const times = [reported, ...used].filter((time) => typeof time === "number");
  return times.length > 0 ? Math.max(...times) : null;
}

export const singleEngineLimitNotice = (
  engine: string,
  reported: number | null,
  harnesses: readonly Harness[],
): EngineLimit => ({ engines: [engine], resetsAt: engineQuotaReset(engine, harnesses, reported) });

export interface LimitMessage {
  readonly title: string;
  readonly detail: string;
}

export function rateLimitMessage(
  i18n: I18n,
  agent: string,
  { engines, resetsAt }: EngineLimit,
  kind: "start" | "continue",
  now = Date.now(),
): LimitMessage {
  const names = engines.map(aiAppName);
  const values = { agent, engine: names[0] ?? "", engines: i18n.formatList(names) };
  const several = engines.length > 1;
  const group = several ? "errors.engine.rateLimited.several" : "errors.engine.rateLimited";
  const body = i18n.text(kind === "start" ? `${group}.start.body` : `${group}.body`, values);
  const reset = rateLimitResetText(i18n, resetsAt, now, several);
  return { title: i18n.text(`${group}.title`, values), detail: reset ? `${body} ${reset}` : body };
}

/** "" where the time is unknown or past. */
export function rateLimitResetText(
  { text, formatTime, formatDate }: I18n,
  resetsAt: number | null,
  now: number,
  several = false,
): string {
  if (resetsAt === null || resetsAt <= now) return "";
  const reset = new Date(resetsAt);
  const group = several ? "errors.engine.rateLimited.several" : "errors.engine.rateLimited";
  return isSameDay(reset, new Date(now))
    ? text(`${group}.resetsAt`, { time: formatTime(reset) })
    : text(`${group}.resetsOn`, { date: formatDate(reset), time: formatTime(reset) });
}
