import type { Locale } from "@mivo/shared/i18n/locales";
import { formatDate, formatTime, keptPer } from "./formats";
import { translate } from "./translate";

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;

/** How long ago something was, as one would say it: the words in the language, times and dates as in the region. */
export function formatWhen(date: Date, now: Date, locale: Locale, formatLocale: string = locale): string {
  const age = now.getTime() - date.getTime();
  if (age >= 0 && age < MINUTE_MS) return translate("common.time.justNow", {}, locale);
  if (isSameDay(date, now)) {
    return translate("common.time.todayAt", { time: formatTime(date, formatLocale) }, locale);
  }
  // By the calendar: a day on which the clocks change does not have 24 hours.
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1);
  if (isSameDay(date, yesterday)) return translate("common.time.yesterday", {}, locale);
  return formatDate(date, formatLocale, locale);
}

/** The narrowest Norwegian form is a negative number, which nobody says. */
const shortAges = keptPer(
  (locale: Locale) => new Intl.RelativeTimeFormat(locale, { style: locale === "nb-NO" ? "short" : "narrow" }),
);

/** How long something has waited, in short; null for what is newer than a minute or older than a day. */
export function formatShortAge(date: Date, now: Date, locale: Locale): string | null {
  const age = now.getTime() - date.getTime();
  if (!(age >= MINUTE_MS && age < 24 * HOUR_MS)) return null;
  return age < HOUR_MS
    ? shortAges(locale).format(-Math.floor(age / MINUTE_MS), "minute")
    : shortAges(locale).format(-Math.floor(age / HOUR_MS), "hour");
}

export const isSameDay = (a: Date, b: Date): boolean =>
  a.getDate() === b.getDate() && a.getMonth() === b.getMonth() && a.getFullYear() === b.getFullYear();
