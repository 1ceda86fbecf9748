import type { Locale } from "@mivo/shared/i18n/locales";
import type { MessageArguments } from "@mivo/shared/i18n/message-format";
import { useSyncExternalStore } from "react";
import type { MessageKey } from "./catalogs/en/index";
import {
  formatCompact,
  formatCurrency,
  formatDate,
  formatList,
  formatNumber,
  formatPercent,
  formatShortDay,
  formatTime,
  formatUsd,
  formatWeekday,
  keptPer,
} from "./formats";
import { getFormatLocale, useFormatLocale } from "./region";
import { getTextLocale, setTextLocale, subscribeTextLocale } from "./store";
import { translate } from "./translate";
import { formatWhen } from "./when";

/** Texts in the person's language, names of days and months among them; dates, times and numbers as in their region. */
export interface I18n {
  /** The language of the texts. */
  readonly locale: Locale;
  readonly setLocale: (locale: Locale) => void;
  /**
   * Counts that choose a plural are passed as numbers. All else is passed as the text to show, so a time or an
   * amount is formatted first.
   */
  readonly text: (key: MessageKey, values?: MessageArguments) => string;
  readonly formatNumber: (value: number) => string;
  readonly formatTime: (date: Date) => string;
  readonly formatDate: (date: Date) => string;
  readonly formatWeekday: (date: Date) => string;
  readonly formatShortDay: (date: Date) => string;
  readonly formatCompact: (value: number) => string;
  readonly formatPercent: (share: number) => string;
  readonly formatUsd: (amount: number) => string;
  readonly formatCurrency: (amount: number, currency: string) => string;
  readonly formatWhen: (date: Date, now: Date) => string;
  readonly formatList: (names: Iterable<string>, type?: "conjunction" | "disjunction") => string;
}

/** One accessor for all views, so that it can stand among the dependencies of memoised work. */
const i18nFor = keptPer((locale: Locale) =>
  keptPer(
    (formatLocale: string): I18n => ({
      locale,
      setLocale: setTextLocale,
      text: (key, values = {}) => translate(key, values, locale, formatLocale),
      formatNumber: (value) => formatNumber(value, formatLocale),
      formatTime: (date) => formatTime(date, formatLocale),
      formatDate: (date) => formatDate(date, formatLocale, locale),
      formatWeekday: (date) => formatWeekday(date, locale),
      formatShortDay: (date) => formatShortDay(date, formatLocale, locale),
      formatCompact: (value) => formatCompact(value, formatLocale),
      formatPercent: (share) => formatPercent(share, locale),
      formatUsd: (amount) => formatUsd(amount, formatLocale),
      formatCurrency: (amount, currency) => formatCurrency(amount, currency, formatLocale),
      formatWhen: (date, now) => formatWhen(date, now, locale, formatLocale),
      formatList: (names, type) => formatList(names, locale, type),
    }),
  ),
);

/** The same for what is not a view. It changes with what these two hear of: `subscribeTextLocale` and `regionStore`. */
export const getI18n = (): I18n => i18nFor(getTextLocale())(getFormatLocale());

export function useI18n(): I18n {
  const locale = useSyncExternalStore(subscribeTextLocale, getTextLocale);
  return i18nFor(locale)(useFormatLocale());
}
