import type { Locale } from "@mivo/shared/i18n/locales";

/** Makes the value of each key once and keeps it: formatters are costly to make and used on every render. */
export function keptPer<Key, Value>(create: (key: Key) => Value): (key: Key) => Value {
  const kept = new Map<Key, Value>();
  return (key) => {
    let value = kept.get(key);
    if (value === undefined) {
      value = create(key);
      kept.set(key, value);
    }
    return value;
  };
}

const dates = (options: Intl.DateTimeFormatOptions) =>
  keptPer((locale: string) => new Intl.DateTimeFormat(locale, options));
const numbers = (options?: Intl.NumberFormatOptions) =>
  keptPer((locale: string) => new Intl.NumberFormat(locale, options));

const timeFormat = dates({ timeStyle: "short" });
const numericDateFormat = dates({});
const namedMonthFormat = dates({ day: "numeric", month: "short", year: "numeric" });
const weekdayFormat = dates({ weekday: "long" });
const shortDayFormat = dates({ weekday: "short", day: "numeric", month: "short" });
const numberFormat = numbers();
const percentFormat = numbers({ style: "percent" });
const compactFormat = numbers({ notation: "compact", maximumFractionDigits: 1 });
const currencyFormat = keptPer((currency: string) => numbers({ style: "currency", currency }));
const priceOptions = { style: "currency", currency: "USD", maximumFractionDigits: 20 } as const;
const wholePriceFormat = numbers({ ...priceOptions, minimumFractionDigits: 0 });
const exactPriceFormat = numbers({ ...priceOptions, minimumFractionDigits: 2 });

// The locale of these is the person's region. Names of days and months are words, so they follow the text's language.

/** The region where it speaks the text's language, since it also says how such words are put together. */
const wordsLocale = (region: string, language: string): string =>
  new Intl.Locale(region).language === new Intl.Locale(language).language ? region : language;

export const formatTime = (date: Date, locale: string): string => timeFormat(locale).format(date);
/** As is usual in the region; for Britain, the default region, with the month's name, so that nobody misreads it. */
export const formatDate = (date: Date, region: string, language: string = region): string =>
  region === "en-GB"
    ? namedMonthFormat(wordsLocale(region, language)).format(date)
    : numericDateFormat(region).format(date);
export const formatWeekday = (date: Date, language: string): string => weekdayFormat(language).format(date);
/** Weekday, day and month. */
export const formatShortDay = (date: Date, region: string, language: string = region): string =>
  shortDayFormat(wordsLocale(region, language)).format(date);
export const formatNumber = (value: number, locale: string): string => numberFormat(locale).format(value);
/** A round figure for a large number, such as 200K. */
export const formatCompact = (value: number, locale: string): string => compactFormat(locale).format(value);
export const formatCurrency = (amount: number, currency: string, locale: string): string =>
  currencyFormat(currency)(locale).format(amount);
/** A price to its last digit, however small. */
export const formatUsd = (amount: number, locale: string): string =>
  (Number.isInteger(amount) ? wholePriceFormat : exactPriceFormat)(locale).format(amount);

/** A share from 0 to 1, in the language of the text around it. */
export const formatPercent = (share: number, locale: Locale): string => percentFormat(locale).format(share);

const listFormat = keptPer((type: "conjunction" | "disjunction") =>
  keptPer((locale: Locale) => new Intl.ListFormat(locale, { type })),
);

/** Joins names with "and", or with "or" for a disjunction, in the language of the text around them. */
export const formatList = (
  names: Iterable<string>,
  locale: Locale,
  type: "conjunction" | "disjunction" = "conjunction",
): string => listFormat(type)(locale).format(names);

const SAMPLE_TIMES = [new Date(2026, 10, 3, 7, 5), new Date(2026, 10, 23, 17, 43)];
const SAMPLE_WEEK = [2, 3, 4, 5, 6, 7, 8].map((day) => new Date(2026, 10, day, 12));
const SAMPLE_CURRENCIES = ["USD", "EUR", "NOK", "BRL", "GBP"];

/** Equal for two locales exactly when they write dates, times and numbers alike. */
export const localeFormatFingerprint = keptPer((locale: string): string =>
  JSON.stringify([
    SAMPLE_TIMES.map((date) => formatDate(date, locale)),
    SAMPLE_TIMES.map((date) => formatTime(date, locale)),
    SAMPLE_WEEK.map((date) => formatWeekday(date, locale)),
    SAMPLE_WEEK.map((date) => formatShortDay(date, locale)),
    [1234.5, -1234567.89].map((value) => formatNumber(value, locale)),
    [20_000, 200_000, 1_200_000].map((value) => formatCompact(value, locale)),
    [5, 0.000123].map((amount) => formatUsd(amount, locale)),
    SAMPLE_CURRENCIES.map((currency) => formatCurrency(-1234567.89, currency, locale)),
  ]),
);
