// When a schedule runs, as five fields or a named shorthand say it: minute, hour, day of the month, month, weekday.

/** A time as a wall clock shows it, in milliseconds as if the clock were in UTC. */
export type WallTime = number;

export interface Cron {
  /**
   * Whether it goes by the hours that pass, such as every second hour, and not by hours that the clock shows. Only the
   * first kind runs anew when clocks are set back, and never makes up for an hour that they leave out.
   */
  readonly countsHours: boolean;
  /** The first time behind `after` that fits; null where none ever does. */
  next(after: WallTime): WallTime | null;
}

type CronResult = { readonly ok: true; readonly cron: Cron } | { readonly ok: false; readonly error: string };

const SHORTHANDS: Readonly<Record<string, string>> = {
  "@hourly": "0 * * * *",
  "@daily": "0 0 * * *",
  "@weekly": "0 0 * * 0",
  "@monthly": "0 0 1 * *",
  "@yearly": "0 0 1 1 *",
  "@annually": "0 0 1 1 *",
};

interface Field {
  readonly name: string;
  readonly min: number;
  readonly max: number;
  /** What the numbers from `min` on are called, too. */
  readonly names?: readonly string[];
}

const FIELDS = [
  { name: "minute", min: 0, max: 59 },
  { name: "hour", min: 0, max: 23 },
  { name: "day of the month", min: 1, max: 31 },
  { name: "month", min: 1, max: 12, names: "jan feb mar apr may jun jul aug sep oct nov dec".split(" ") },
  // Sunday is 0 and 7.
  { name: "weekday", min: 0, max: 7, names: "sun mon tue wed thu fri sat".split(" ") },
] as const satisfies readonly Field[];

class CronFault extends Error {}

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
/** 29 February is the same weekday every 28 years, and every 40 around the turn of some centuries. */
const SEARCH_DAYS = 41 * 366;

export function parseCron(text: string): CronResult {
  try {
    return { ok: true, cron: readCron(text) };
  } catch (error) {
    if (error instanceof CronFault) return { ok: false, error: error.message };
    throw error;
  }
}

function readCron(text: string): Cron {
  const words = text.trim();
  const shorthand = SHORTHANDS[words.toLowerCase()];
  const fields = (shorthand ?? words).split(/\s+/);
  if (words.startsWith("@") && shorthand === undefined)
    throw new CronFault(`There is no ${words}; there are ${Object.keys(SHORTHANDS).join(", ")}`);
  const [minute, hour, day, month, weekday] = fields;
  if (!minute || !hour || !day || !month || !weekday || fields.length > 5)
    throw new CronFault(
      `A schedule has five fields (minute, hour, day of the month, month, weekday); this one has ${words === "" ? 0 : fields.length}`,
    );
  const [minutes, hours, days, months, weekdays] = [minute, hour, day, month, weekday].map((part, index) =>
    readField(part, FIELDS[index] as Field),
  ) as [Set<number>, Set<number>, Set<number>, Set<number>, Set<number>];
  if (weekdays.has(7)) weekdays.add(0);

  // Where both name days, either is enough.
  const isEither = !day.startsWith("*") && !weekday.startsWith("*");
  function fitsDay(date: Date): boolean {
    if (!months.has(date.getUTCMonth() + 1)) return false;
    const [fitsNumber, fitsWeekday] = [days.has(date.getUTCDate()), weekdays.has(date.getUTCDay())];
    return isEither ? fitsNumber || fitsWeekday : fitsNumber && fitsWeekday;
  }
  const times = [...hours]
    .flatMap((h) => [...minutes].map((m) => (h * 60 + m) * MINUTE))
    .sort((one, other) => one - other);

  function next(after: WallTime): WallTime | null {
    const today = Math.floor(after / DAY) * DAY;
    for (let start = today; start <= today + SEARCH_DAYS * DAY; start += DAY) {
      if (!fitsDay(new Date(start))) continue;
      const time = times.find((offset) => start + offset > after);
      if (time !== undefined) return start + time;
    }
    return null;
  }
  if (next(0) === null) throw new CronFault("No month has such a day, so this would never run");
  return { countsHours: hour.startsWith("*"), next };
}

function readField(text: string, field: Field): Set<number> {
  return new Set(text.split(",").flatMap((part) => readPart(part, field)));
}

function readPart(part: string, field: Field): readonly number[] {
  const { name, min, max } = field;
  const fail = (problem: string): never => {
    throw new CronFault(`${name}: ${problem}`);
  };
  const [, range = "", step] = /^([^/]+)(?:\/(\d{1,4}))?$/.exec(part) ?? fail(`"${part}" cannot be read`);
  const [first = "", last, ...rest] = range.split("-");
  if (rest.length > 0) fail(`"${part}" cannot be read`);
  const read = (word: string): number => {
    const named = field.names?.indexOf(word.toLowerCase()) ?? -1;
    const value = named >= 0 ? min + named : /^\d{1,4}$/.test(word) ? Number(word) : Number.NaN;
    if (Number.isNaN(value)) fail(`"${word}" is not known here`);
    if (value < min || value > max) fail(`${word} is not between ${min} and ${max}`);
    return value;
  };
  const from = range === "*" ? min : read(first);
  // A step without an end goes on to the last one.
  let to = range === "*" || (last === undefined && step !== undefined) ? max : read(last ?? first);
  // A week may also end on Sunday.
  if (name === "weekday" && last !== undefined && to === 0 && from > 0) to = 7;
  if (to < from) fail(`${range} ends before it begins`);
  const every = step === undefined ? 1 : Number(step);
  if (every === 0) fail("a step of 0 goes nowhere");
  const count = Math.floor((to - from) / every) + 1;
  return Array.from({ length: count }, (_, index) => from + index * every);
}
