/*
 * Pins down how the next run is worded as it moves further from a fixed moment.
 */
import { expect, it } from "vitest";
import "../i18n/testing";
import { getI18n } from "../i18n/use-i18n";
import { scheduleWithNextRun } from "./schedule-text";

/**
 * Ten minutes before midnight, so a run 15 minutes later is already "tomorrow": calendar days
 * count, not hours. Six days ahead still gives a weekday, eight gives a date.
 */
const late = new Date(2026, 9, 23, 23, 50);

it.each<[next: Date | null, paused: boolean, text: string]>([
  [null, false, "Daily"],
  [new Date(2026, 9, 24, 0, 5), true, "Paused · Daily"],
  [new Date(2026, 9, 23, 23, 55), false, "Daily · Next run today at 23:55"],
  [new Date(2026, 9, 24, 0, 5), false, "Daily · Next run tomorrow at 00:05"],
  // The night in which the clocks go back lies between.
  [new Date(2026, 9, 29, 9, 0), false, "Daily · Next run Thursday at 09:00"],
  [new Date(2026, 9, 31, 9, 0), false, "Daily · Next run 31 Oct 2026 at 09:00"],
])("says when a schedule runs next: %s", (next, paused, text) =>
  expect(scheduleWithNextRun(getI18n(), { label: "Daily", paused }, next, late)).toBe(text),
);
