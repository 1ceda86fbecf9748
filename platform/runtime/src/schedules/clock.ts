import type { Cron, WallTime } from "./cron";

// What wall clocks show in a time zone, and when a schedule is due there.

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** The computer's time zone as it is now: people travel, and programs notice only when they are asked to look. */
export function systemTimeZone(): string {
  if (process.env.TZ === undefined) Reflect.deleteProperty(process.env, "TZ");
  return Intl.DateTimeFormat().resolvedOptions().timeZone ?? "UTC";
}

const formats = new Map<string, Intl.DateTimeFormat>();

function formatFor(zone: string): Intl.DateTimeFormat {
  const known = formats.get(zone);
  if (known) return known;
  const fields = { year: "numeric", month: "numeric", day: "numeric", hour: "numeric", minute: "numeric" };
  const format = new Intl.DateTimeFormat("en-US", {
    ...(fields as Intl.DateTimeFormatOptions),
    timeZone: zone,
    hourCycle: "h23",
    calendar: "gregory",
  });
  formats.set(zone, format);
  return format;
}

/** How far the clocks of the zone are ahead of UTC. */
function offsetAt(time: number, zone: string): number {
  const [month = 0, day, year = 0, hour, minute] = (formatFor(zone).format(time).match(/\d+/g) ?? []).map(
    Number,
  );
  return Date.UTC(year, month - 1, day, hour, minute) - Math.floor(time / MINUTE) * MINUTE;
}

/** A time that clocks show twice is the first; one that they leave out is as much later as they go forward. */
function timeOf(wall: WallTime, zone: string): number {
  const before = offsetAt(wall - DAY, zone);
  const times = [before, offsetAt(wall + DAY, zone)].map((offset) => wall - offset);
  const shown = times.filter((time) => time + offsetAt(time, zone) === wall);
  return shown.length > 0 ? Math.min(...shown) : wall - before;
}

/** When the clocks changed between two times, to the minute. */
function changeBetween(from: number, to: number, zone: string): number {
  const old = offsetAt(from, zone);
  let [before, behind] = [Math.floor(from / MINUTE), Math.ceil(to / MINUTE)];
  while (behind - before > 1) {
    const middle = Math.floor((before + behind) / 2);
    if (offsetAt(middle * MINUTE, zone) === old) before = middle;
    else behind = middle;
  }
  return behind * MINUTE;
}

/** A time with the offset of the zone, which tells what the clocks showed. */
export function localText(time: number, zone: string): string {
  const offset = offsetAt(time, zone);
  const two = (value: number) => String(Math.floor(value)).padStart(2, "0");
  const away = Math.abs(offset);
  const wall = new Date(time + offset).toISOString().slice(0, 19);
  return `${wall}${offset < 0 ? "-" : "+"}${two(away / HOUR)}:${two((away % HOUR) / MINUTE)}`;
}

/** What clocks showed at a time written by `localText`; nothing for one in UTC, which says nothing of them. */
function wallIn(text: string): WallTime | null {
  const [, wall] = /^(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d)(?:\.\d+)?[+-]\d\d:\d\d$/.exec(text) ?? [];
  return wall === undefined ? null : Date.parse(`${wall}Z`);
}

/**
 * The first time behind `last`, which is a date-time text, at which the schedule is due. What goes by the clock comes
 * once for each time that clocks show, also where they were set back or the computer went west since.
 */
export function nextRun(cron: Cron, last: string, zone: string): number | null {
  const from = Date.parse(last);
  if (cron.countsHours) return nextByHours(cron, from, zone);
  const shown = Math.max(from + offsetAt(from, zone), wallIn(last) ?? Number.NEGATIVE_INFINITY);
  const wall = cron.next(shown);
  return wall === null ? null : timeOf(wall, zone);
}

function nextByHours(cron: Cron, from: number, zone: string): number | null {
  for (let [after, offset] = [from, offsetAt(from, zone)]; ; ) {
    const wall = cron.next(after + offset);
    if (wall === null) return null;
    const time = wall - offset;
    if (offsetAt(time, zone) === offset) return time;
    // The clocks change before that; what they show at that very minute counts.
    const change = changeBetween(after + 1, time, zone);
    [after, offset] = [change - 1, offsetAt(change, zone)];
  }
}

const WINDOWS = [HOUR, DAY, 32 * DAY, 367 * DAY];

/** The latest time behind `last` at which the schedule was due by now: of several that were missed, one is made up for. */
export function latestDue(cron: Cron, last: string, now: number, zone: string): number | null {
  const isDue = (time: number | null): time is number => time !== null && time <= now;
  const first = nextRun(cron, last, zone);
  if (!isDue(first)) return null;
  // One that is due every minute may have been missed for months.
  const starts = WINDOWS.map((window) => now - window).filter((start) => start > first);
  const recent = starts.map((start) => nextRun(cron, localText(start, zone), zone)).find(isDue);
  let latest = recent ?? first;
  for (;;) {
    const next = nextRun(cron, localText(latest, zone), zone);
    if (!isDue(next)) return latest;
    latest = next;
  }
}
