/*
 * Runs `describeSchedule` over a table in which each row pairs the exact sentence expected with
 * the schedule that should give it. Rows that name no locales run with English words and `en-GB`
 * formats.
 */
import type { Locale } from "@mivo/shared/i18n/locales";
import type { ScheduleChoice, Weekday } from "@mivo/shared/records/trained-task";
import { describe, expect, it } from "vitest";
import { describeSchedule } from "./describe-schedule";

/**
 * Minute 30 shows that only the start of the window takes the schedule's minute: 9 to 17 reads
 * 09:30–17:00. The weekdays are passed on unsorted.
 */
const everyTwoHours = (weekdays: Weekday[], from_hour = 9, to_hour = 17): ScheduleChoice => ({
  every_hours: 2,
  minute: 30,
  within: { weekdays, from_hour, to_hour },
});

/**
 * The weekend row ends at hour 24, which has to read as 00:00. The last row pairs English words
 * with Norwegian formats, as the two locales are separate arguments.
 */
const described: readonly [text: string, schedule: ScheduleChoice, locale?: Locale, formatLocale?: string][] =
  [
    ["Every hour", { every_hours: 1, minute: 0 }],
    ["Every 3 hours from 00:15", { every_hours: 3, minute: 15 }],
    [
      "Every 2 hours, Monday to Friday, 09:30–17:00",
      everyTwoHours(["friday", "monday", "tuesday", "thursday", "wednesday"]),
    ],
    [
      "Every 2 hours, Monday, Wednesday, and Friday, 09:30–17:00",
      everyTwoHours(["monday", "wednesday", "friday"]),
    ],
    ["Every 2 hours, Saturday and Sunday, 09:30–00:00", everyTwoHours(["saturday", "sunday"], 9, 24)],
    [
      "Every 2 hours, Monday, Saturday, and Sunday, 09:30–17:00",
      everyTwoHours(["saturday", "sunday", "monday"]),
    ],
    ["Every day at 07:05", { daily: true, hour: 7, minute: 5 }],
    ["Every Monday at 09:00", { weekday: "monday", hour: 9, minute: 0 }],
    ["22nd of the month 09:00", { day: 22, hour: 9, minute: 0 }],
    ["13th of the month 09:00", { day: 13, hour: 9, minute: 0 }],
    ["5. hver måned 09:00", { day: 5, hour: 9, minute: 0 }, "nb-NO"],
    ["Hver 2. time", { every_hours: 2, minute: 0 }, "nb-NO"],
    ["Every Monday at 09:00", { weekday: "monday", hour: 9, minute: 0 }, "en", "nb-NO"],
  ];

describe("describeSchedule", () => {
  // The defaults fill in for the rows that have only two entries.
  it.each(described)("%s", (text, schedule, locale = "en", formatLocale = "en-GB") => {
    expect(describeSchedule(schedule, locale, formatLocale)).toBe(text);
  });
});
