/*
 * Turns the share that is left and points in time into translated text for the usage panel,
 * picking the message by value and leaving number and date formats to the `I18n` passed in.
 */
import type { MessageKey } from "../../i18n/catalogs/en/index";
import type { I18n } from "../../i18n/use-i18n";
import { isSameDay } from "../../i18n/when";

/** Only who has used nothing has 100% left, and only who has nothing left has reached the limit. */
export function remainingText(
  { text, formatPercent }: Pick<I18n, "text" | "formatPercent">,
  remaining: number | null,
): string {
  if (remaining === null) return text("engines.details.notReported");
  if (remaining === 0) return text("engines.details.exhausted");
  if (remaining < 0.01) return text("engines.details.remainingUnder1");
  // 0.996 would round to 1, so it is capped at 0.99; from 0.01 up nothing rounds down to 0.
  const share = remaining === 1 ? 1 : Math.min(0.99, Math.round(remaining * 100) / 100);
  return text("engines.details.remaining", { percent: formatPercent(share) });
}

interface DateKeys {
  readonly today: MessageKey;
  readonly tomorrow?: MessageKey;
  readonly other: MessageKey;
}

const DATE_KEYS = {
  checked: { today: "engines.details.checkedToday", other: "engines.details.checkedOn" },
  observed: { today: "engines.details.observedToday", other: "engines.details.observedAt" },
  reset: {
    today: "engines.details.resetToday",
    tomorrow: "engines.details.resetTomorrow",
    other: "engines.details.reset",
  },
} as const satisfies Readonly<Record<string, DateKeys>>;

/** When something was or will be, by the calendar. */
export function usageDateText(
  { text, formatTime, formatShortDay, formatDate }: I18n,
  kind: keyof typeof DATE_KEYS,
  at: number,
): string {
  // The wider type lets `tomorrow` be read from kinds that have none.
  const { today, tomorrow, other }: DateKeys = DATE_KEYS[kind];
  const now = new Date();
  const date = new Date(at);
  const time = formatTime(date);
  if (isSameDay(date, now)) return text(today, { time });
  // Counted by calendar day, not by adding 24 hours, which could miss the day when clocks change.
  // A day past the month's end rolls over.
  const nextDay = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1);
  if (tomorrow && isSameDay(date, nextDay)) return text(tomorrow, { time });
  return text(other, { date: kind === "observed" ? formatDate(date) : formatShortDay(date), time });
}
