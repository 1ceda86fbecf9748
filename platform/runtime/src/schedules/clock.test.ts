/*
 * Compares the times at which schedules are due with texts that carry the offset of the zone, so
 * that a wrong hour and a wrong side of a clock change both show. A cron text goes through
 * `parseCron`, then `nextRun` or `latestDue` finds a time, and `localText` writes it out. That
 * text is also what the next search starts from, as it keeps what the clocks showed at the last
 * run.
 */
import { expect, it } from "vitest";
import { latestDue, localText, nextRun } from "./clock";
import { parseCron } from "./cron";

const OSLO = "Europe/Oslo";
const NEW_YORK = "America/New_York";

/**
 * Throws the parser's own message, so a mistyped schedule in a case fails at once and not as a
 * wrong time.
 */
function cronOf(text: string) {
  const result = parseCron(text);
  if (!result.ok) throw new Error(result.error);
  return result.cron;
}
function runsBehind(cron: string, last: string, count: number, zone = OSLO): string[] {
  const runs = [last];
  // Where no run is left, NaN makes `localText` throw instead of giving a text that could be
  // compared.
  for (let index = 0; index < count; index += 1)
    runs.push(localText(nextRun(cronOf(cron), runs[index] ?? "", zone) ?? Number.NaN, zone));
  // Cuts out the seconds: "2027-01-01T09:00:00+01:00" becomes "2027-01-01T09:00+01:00".
  return runs.slice(1).map((run) => run.slice(0, 16) + run.slice(19));
}

// 1 January 2027 is a Friday.
it.each([
  ["*/20 9-10 * * mon-fri", ["2027-01-01T09:00+01:00", "2027-01-01T09:20+01:00", "2027-01-01T09:40+01:00"]],
  ["0 8 * * sat-sun", ["2027-01-02T08:00+01:00", "2027-01-03T08:00+01:00", "2027-01-09T08:00+01:00"]],
  ["30 7 31 * *", ["2027-01-31T07:30+01:00", "2027-03-31T07:30+02:00", "2027-05-31T07:30+02:00"]],
  ["0 6 13 * FRI", ["2027-01-01T06:00+01:00", "2027-01-08T06:00+01:00", "2027-01-13T06:00+01:00"]],
  ["0 12 29 feb *", ["2028-02-29T12:00+01:00", "2032-02-29T12:00+01:00"]],
  ["5/25 0 1 1,7 7", ["2027-01-01T00:05+01:00", "2027-01-01T00:30+01:00", "2027-01-01T00:55+01:00"]],
  ["@weekly", ["2027-01-03T00:00+01:00", "2027-01-10T00:00+01:00"]],
  ["@annually", ["2027-01-01T00:00+01:00", "2028-01-01T00:00+01:00"]],
])("runs %s on time", (cron, runs) => {
  // Starting a minute before the new year lets runs early on 1 January count, such as the one at
  // 00:05.
  expect(runsBehind(cron, "2026-12-31T23:59:00+01:00", runs.length)).toEqual(runs);
});

it.each([
  ["0 0 12 * * *", "five fields"],
  ["0 9 * *", "this one has 4"],
  ["0 9 L * *", 'day of the month: "L" is not known here'],
  ["0 9 * * mon#2", 'weekday: "mon#2" is not known here'],
  ["60 9 * * *", "minute: 60 is not between 0 and 59"],
  ["0 17-9 * * *", "hour: 17-9 ends before it begins"],
  ["*/0 * * * *", "minute: a step of 0"],
  ["0 9 31 2 *", "never run"],
  ["@midnight", "There is no @midnight"],
])("says what is wrong with %s", (cron, problem) => {
  expect(parseCron(cron)).toEqual({ ok: false, error: expect.stringContaining(problem) });
});

it.each([
  // Clocks go from 02:00 to 03:00 on 28 March, and from 03:00 to 02:00 on 31 October.
  [
    "makes up for an hour that clocks leave out",
    "30 2 * * *",
    "2027-03-27T02:30:00+01:00",
    ["2027-03-28T03:30+02:00", "2027-03-29T02:30+02:00"],
  ],
  [
    "runs once in an hour that clocks show twice",
    "30 2 * * *",
    "2027-10-30T02:30:00+02:00",
    ["2027-10-31T02:30+02:00", "2027-11-01T02:30+01:00"],
  ],
  [
    "goes on by the hour when clocks go forward",
    "0 * * * *",
    "2027-03-28T01:00:00+01:00",
    ["2027-03-28T03:00+02:00", "2027-03-28T04:00+02:00"],
  ],
  [
    "goes on by the hour when clocks go back",
    "0 * * * *",
    "2027-10-31T01:00:00+02:00",
    ["2027-10-31T02:00+02:00", "2027-10-31T02:00+01:00", "2027-10-31T03:00+01:00"],
  ],
])("%s", (_, cron, last, runs) => {
  // On 28 March, 02:30 less the old offset of one hour is 01:30 UTC, which clocks show as
  // 03:30+02:00.
  expect(runsBehind(cron, last, runs.length)).toEqual(runs);
});

it("runs once a day on the way west, and goes on by the hour", () => {
  // This is 03:00 in New York. The daily schedule still holds on to the 09:00 that was shown in
  // Oslo and waits for the 6th; the hourly one goes by time passed, so 04:00 is next.
  const ranInOslo = "2027-01-05T09:00:00+01:00";
  expect(runsBehind("0 9 * * *", ranInOslo, 1, NEW_YORK)).toEqual(["2027-01-06T09:00-05:00"]);
  expect(runsBehind("0 * * * *", ranInOslo, 1, NEW_YORK)).toEqual(["2027-01-05T04:00-05:00"]);
  // A time that says nothing of clocks holds back nothing.
  expect(runsBehind("0 9 * * *", "2027-01-05T08:00:00.000Z", 1, NEW_YORK)).toEqual([
    "2027-01-05T09:00-05:00",
  ]);
});

it.each([
  ["* * * * *", "2026-01-01T00:00:00Z", "2027-01-05T12:00:00+01:00"],
  ["0 9 * * *", "2026-11-01T00:00:00Z", "2027-01-05T09:00:00+01:00"],
  ["0 9 1 2 *", "2020-01-01T00:00:00Z", "2026-02-01T09:00:00+01:00"],
  ["0 13 * * *", "2027-01-04T13:00:00+01:00", null],
])("makes up for the last of the missed runs of %s", (cron, last, due) => {
  const now = Date.parse("2027-01-05T12:00:30+01:00");
  // A year of missed minutes is not walked through: the search starts anew an hour before `now`,
  // at 11:00:30, and goes on from 11:01 to 12:00.
  const latest = latestDue(cronOf(cron), last, now, OSLO);
  expect(latest && localText(latest, OSLO)).toBe(due);
});

it("runs once a day through two years of sleep, travel and changed clocks", () => {
  const cron = cronOf("30 2 * * *");
  const zones = [OSLO, NEW_YORK, "Asia/Tokyo", "Australia/Lord_Howe", "America/Los_Angeles"];
  let now = Date.parse("2027-01-01T00:00:00Z");
  let last = "2026-12-31T12:00:00.000Z";
  const days: string[] = [];
  for (let looks = 0; looks < 5000; looks += 1) {
    // Every 20 minutes or so, but for nights that last up to three days.
    now += (looks % 41 === 0 ? (looks % 73) * 60 : 17 + (looks % 7)) * 60_000;
    // Moves to another zone after 400 looks, both east and west, while `last` keeps the offset of
    // the zone before.
    const zone = zones[Math.floor(looks / 400) % zones.length] ?? OSLO;
    const due = latestDue(cron, last, now, zone);
    if (due === null) continue;
    expect(due).toBeGreaterThan(Date.parse(last));
    expect(due).toBeLessThanOrEqual(now);
    last = localText(due, zone);
    days.push(last.slice(0, 10));
  }
  // Without this, a loop that found hardly any runs would pass the check for repeated days.
  expect(days.length).toBeGreaterThan(100);
  expect(new Set(days).size).toBe(days.length);
});
