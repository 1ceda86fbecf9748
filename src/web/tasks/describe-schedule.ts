/*
 * Turns a schedule into one sentence by telling its shape from the keys it has, then filling the
 * message for that shape. Words and weekday names follow `locale`, while clock times follow
 * `formatLocale`. For hourly schedules limited to certain days, the hourly phrase is built first
 * and then set into a longer one.
 */
import type { Locale } from "@mivo/shared/i18n/locales";
import { formatMessage, type MessageArguments } from "@mivo/shared/i18n/message-format";
import { type ScheduleChoice, WEEKDAYS, type Weekday, type Within } from "@mivo/shared/records/trained-task";
import { SCHEDULE_MESSAGES } from "../i18n/catalogs/schedule";
import { formatList, formatTime, formatWeekday } from "../i18n/formats";

/** Says when a trained task runs: the words in the person's language, times as in their region. */
export function describeSchedule(schedule: ScheduleChoice, locale: Locale, formatLocale: string): string {
  const phrase = (key: keyof typeof SCHEDULE_MESSAGES.en, values: MessageArguments) =>
    formatMessage(SCHEDULE_MESSAGES[locale][key], values, locale, formatLocale);
  // Only the clock time of this date is shown, so the day itself does not matter.
  const time = (hour: number, minute: number) => formatTime(new Date(2000, 0, 1, hour, minute), formatLocale);

  // This shape goes first because it has no `hour`, which the code for all the other shapes reads.
  if ("every_hours" in schedule) {
    const { every_hours: hours, minute, within } = schedule;
    if (within) {
      return phrase("skills.schedule.within", {
        schedule: phrase("skills.schedule.hourly", { hours }),
        days: describeDays(within, locale),
        from: time(within.from_hour, minute),
        to: time(within.to_hour % 24, 0),
      });
    }
    // Hour 0 stands for the start of the day: every 3 hours at minute 15 reads "Every 3 hours from
    // 00:15". On the full hour the start is left out.
    return minute === 0
      ? phrase("skills.schedule.hourly", { hours })
      : phrase("skills.schedule.hourlyFrom", { hours, time: time(0, minute) });
  }
  const at = time(schedule.hour, schedule.minute);
  if ("daily" in schedule) return phrase("skills.schedule.dailyLong", { time: at });
  if ("weekday" in schedule) {
    const weekday = weekdayName(schedule.weekday, locale);
    return phrase("skills.schedule.weeklyLong", { weekday, time: at });
  }
  return phrase("skills.schedule.monthly", { day: schedule.day, time: at });
}

/** Three or more days in a row are a range, the week beginning on Monday. */
function describeDays({ weekdays }: Within, locale: Locale): string {
  // Filtering `WEEKDAYS` instead of the given list puts the days in week order and drops
  // duplicates. The check below relies on both.
  const days = WEEKDAYS.filter((day) => weekdays.includes(day));
  const names = days.map((day) => weekdayName(day, locale));
  const [first, last] = [days[0], days.at(-1)];
  // Distinct sorted days are in a row just when their span equals their count. Monday to Friday
  // gives 4 - 0 + 1 = 5 for five days; Monday, Saturday and Sunday span 7 but are three, so they
  // are listed one by one.
  const inARow = first && last && WEEKDAYS.indexOf(last) - WEEKDAYS.indexOf(first) + 1 === days.length;
  if (inARow && days.length >= 3) {
    const values = { first: weekdayName(first, locale), last: weekdayName(last, locale) };
    return formatMessage(SCHEDULE_MESSAGES[locale]["skills.schedule.dayRange"], values, locale);
  }
  return formatList(names, locale);
}

/**
 * Index 0 gives 1 January and index 6 gives Sunday, 7 January. Noon stays clear of midnight, where
 * a clock change could shift the date.
 */
const weekdayName = (day: Weekday, locale: Locale): string =>
  // 1 January 2024 was a Monday.
  formatWeekday(new Date(2024, 0, 1 + WEEKDAYS.indexOf(day), 12), locale);
